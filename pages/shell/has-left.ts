/** Whether the keyboard has gone from a field to another place. One whose whole window has lost it stays the active one. */
export const hasLeft = ({ target }: { readonly target: EventTarget | null }): boolean => target !== document.activeElement
