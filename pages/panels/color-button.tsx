import type { ComponentProps } from 'react'

export interface ColorButtonProps extends ComponentProps<'button'> {
  label: string
  color: string
  /** What stands beside the swatch. */
  text: string
}

/** Names a colour and shows it, over a checkerboard where it lets something through. */
export const ColorButton = ({ label, color, text, ...rest }: ColorButtonProps) => (
  <button type="button" className="flex h-10 w-full items-center justify-between rounded-[10px] bg-muted px-3.5 transition-colors hover:bg-border" {...rest}>
    <span>{label}</span>
    <span className="flex items-center gap-2 text-muted-foreground">
      {text}
      <span className="size-5 overflow-hidden rounded-md bg-[conic-gradient(#bbb_25%,#fff_0_50%,#bbb_0_75%,#fff_0)] bg-size-[8px_8px] ring-1 ring-foreground/15">
        <span className="block size-full" style={{ background: color }} />
      </span>
    </span>
  </button>
)
