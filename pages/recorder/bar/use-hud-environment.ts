/*
 * Asks the host once, on mount, for four facts, each answer filling its own state. One that fails
 * or has no host to come from leaves its default in place.
 */
import { useEffect, useState } from 'react'
import { pageObjects } from '../../shell/page-objects'

/** What the bar knows of the application around it. */
export function useHudEnvironment() {
  const [platform, setPlatform] = useState<string | null>(null)
  const [appVersion, setAppVersion] = useState('')
  const [hideHudFromCapture, setHideHudFromCapture] = useState(true)
  const [hasNarrationTester, setHasNarrationTester] = useState(false)

  useEffect(() => {
    const host = pageObjects.appApi
    const ignored = () => {}
    host?.getPlatform().then(setPlatform, ignored)
    host?.getAppVersion().then(setAppVersion, ignored)
    host?.hasNarrationTester().then(setHasNarrationTester, ignored)
    host?.getHudOverlayCaptureProtection().then(({ enabled }) => enabled !== undefined && setHideHudFromCapture(enabled), ignored)
  }, [])

  return {
    platform,
    appVersion,
    hideHudFromCapture,
    hasNarrationTester,
    async toggleHudCaptureProtection() {
      const wanted = !hideHudFromCapture
      setHideHudFromCapture(wanted)
      const answer = await pageObjects.appApi?.setHudOverlayCaptureProtection(wanted).catch(() => null)
      // The switch has already moved, and the host's answer now settles it. Success takes the
      // value it reports, or the wanted one if it reports none; a refusal, an error or no host
      // goes back. From true, wanted is false, and a failure restores true.
      setHideHudFromCapture(answer?.success ? (answer.enabled ?? wanted) : !wanted)
    },
  }
}
