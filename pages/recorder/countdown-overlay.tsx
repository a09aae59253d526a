// The seconds until a recording starts. The host counts; a click or Escape calls it off.

import { useEffect, useState } from 'react'
import { useScopedTranslator } from '../shell/i18n'
import { pageObjects } from '../shell/page-objects'

export function CountdownOverlay() {
  const t = useScopedTranslator('launch')
  // Null until a tick or the first answer brings a number; until then nothing is drawn.
  const [seconds, setSeconds] = useState<number | null>(null)

  useEffect(() => {
    const host = pageObjects.appApi
    // Subscribed before the current count is asked for, so no tick falls between the two. The
    // question serves an overlay that mounts when the count is already running.
    const release = host?.onCountdownTick(setSeconds)
    host?.getActiveCountdown().then((answer) => {
      // A tick that came meanwhile is newer.
      if (answer.success && typeof answer.seconds === 'number') setSeconds((ticked) => ticked ?? answer.seconds!)
    }, () => {})
    // Listens on the window, so Escape works without the button having the focus.
    const pressed = (event: KeyboardEvent) => event.key === 'Escape' && cancel()
    window.addEventListener('keydown', pressed)
    return () => {
      release?.()
      window.removeEventListener('keydown', pressed)
    }
  }, [])

  // Has to stay below the hooks, which React needs to run in the same order on every render.
  if (seconds === null) return null
  return (
    <button type="button" aria-label="Cancel the countdown" onClick={cancel} className="grid h-full w-full cursor-pointer place-items-center outline-none">
      <span data-window-outline className="flex size-[180px] flex-col items-center justify-center gap-2 rounded-[40px] bg-black/85 backdrop-blur-[20px]">
        <span
          key={seconds}
          role="timer"
          className="animate-appear text-[100px] leading-none font-bold text-white tabular [text-shadow:0_0_30px_rgb(255_255_255/0.2)]"
        >
          {seconds}
        </span>
        <span className="px-4 text-center text-[13px] leading-tight text-white/75">{t('recording.cancelsCountdown')}</span>
      </span>
    </button>
  )
}

/**
 * Only asks the host; the number shown is not cleared here. Being a constant below the component
 * is no hindrance, as it is first read once the module has loaded.
 */
const cancel = () => void pageObjects.appApi?.cancelCountdown()
