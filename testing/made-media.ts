/** Where a page of the browser tests finds a file that their set-up has made. */
export const madeMedia = (name: string): string => new URL(`/.cache/media/${name}`, location.href).href

/** The recording fills the frame, and nothing lies over it: its numbers can be read. */
export const bareLook = { padding: { top: 0, right: 0, bottom: 0, left: 0, linked: true }, borderRadius: 0, shadowIntensity: 0, showCursor: false }
