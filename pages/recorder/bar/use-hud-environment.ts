import { useEffect, useState } from 'react'
import { pageObjects } from '../../shell/page-objects'

/** What the bar knows of the application around it. */
export function useHudEnvironment() {
  const [platform, setPlatform] = useState<string | null>(null)
  const [appVersion, setAppVersion] = useState('')
  const [hideHudFromCapture, setHideHudFromCapture] = useState(true)

  useEffect(() => {
    const host = pageObjects.appApi
    const ignored = () => {}
    host?.getPlatform().then(setPlatform, ignored)
    host?.getAppVersion().then(setAppVersion, ignored)
    host?.getHudOverlayCaptureProtection().then(({ enabled }) => enabled !== undefined && setHideHudFromCapture(enabled), ignored)
  }, [])

  return {
    platform,
    appVersion,
    hideHudFromCapture,
    async toggleHudCaptureProtection() {
      const wanted = !hideHudFromCapture
      setHideHudFromCapture(wanted)
      const answer = await pageObjects.appApi?.setHudOverlayCaptureProtection(wanted).catch(() => null)
      setHideHudFromCapture(answer?.success ? (answer.enabled ?? wanted) : !wanted)
    },
  }
}
