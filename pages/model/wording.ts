// Times and files as a user reads them.

const twoDigits = (value: number) => String(value).padStart(2, '0')

/** Whole seconds as 1:05, and however many minutes there are: 75:00. */
export function minutesAndSeconds(seconds: number): string {
  const whole = Math.floor(seconds)
  return `${Math.floor(whole / 60)}:${twoDigits(whole % 60)}`
}

/** In the manner of a clock: 0:07, 12:30, 1:02:05. */
export function clockLabel(seconds: number): string {
  const minutes = Math.floor(seconds / 60)
  return minutes < 60 ? minutesAndSeconds(seconds) : `${Math.floor(minutes / 60)}:${twoDigits(minutes % 60)}:${twoDigits(Math.floor(seconds) % 60)}`
}

/** The last part of a path of any system. */
export const pathBaseName = (path: string): string => path.split(/[/\\]/).at(-1) ?? ''
