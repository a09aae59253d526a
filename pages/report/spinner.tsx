/** Before the words for what goes on. */
export const Spinner = () => (
  <span aria-hidden className="inline-block size-[11px] shrink-0 animate-[spin_0.7s_linear_infinite] rounded-full border-2 border-current border-r-transparent" />
)
