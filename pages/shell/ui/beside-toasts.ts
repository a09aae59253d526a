/** A toast lies over everything. Who presses one has not turned away from the dialog or panel that is open. */
export function stayForToasts(leaving: Event): void {
  if (leaving.target instanceof Element && leaving.target.closest('[data-sonner-toaster]')) leaving.preventDefault()
}
