import { ToggleGroup } from 'radix-ui'
import { useRef, useState, type ReactNode } from 'react'
import { TextChoice } from '../../panels/choice-grid'
import { readAsDataUrl } from '../../shell/read-as-data-url'

/** A group of the studio's settings. */
export const StudioField = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title} className="grid gap-2">
    <h3 className="text-[11px] font-semibold tracking-wide text-muted-foreground uppercase">{title}</h3>
    {children}
  </section>
)

export interface OptionChipsProps<Value extends string> {
  label: string
  options: readonly { readonly value: Value; readonly label: string }[]
  /** Null when it is none of these. */
  value: Value | null
  /** Also for the chosen one. */
  onSelect: (value: Value) => void
}

export const OptionChips = <Value extends string>({ label, options, value, onSelect }: OptionChipsProps<Value>) => (
  <ToggleGroup.Root type="single" role="radiogroup" aria-label={label} value={value ?? ''} className="flex flex-wrap gap-1.5">
    {options.map((option) => (
      <TextChoice key={option.value} value={option.value} className="px-3" onClick={() => onSelect(option.value)}>{option.label}</TextChoice>
    ))}
  </ToggleGroup.Root>
)

export interface FileChooserOptions {
  accept: string
  largestMb: number
  /** Why a file of this size can't be taken; null when it can. */
  refuse: (file: File) => Promise<string | null> | string | null
  onRead: (dataUrl: string) => void
}

/** Lets the user choose a small file of which the project keeps the content. Show `field` where a refusal is to be read. */
export function useFileChooser({ accept, largestMb, refuse, onRead }: FileChooserOptions) {
  const fieldRef = useRef<HTMLInputElement>(null)
  const [refusal, setRefusal] = useState<string | null>(null)
  const take = async (field: HTMLInputElement) => {
    const file = field.files?.[0]
    // The same file can be chosen again.
    field.value = ''
    if (!file) return
    const isTooLarge = file.size > largestMb * 1024 ** 2
    const reason = isTooLarge ? `is larger than ${largestMb} MB. Choose a smaller file.` : await refuse(file)
    setRefusal(reason && `${file.name} ${reason}`)
    if (reason) return
    await readAsDataUrl(file).then(onRead, () => {})
  }
  return {
    field: (
      <>
        <input ref={fieldRef} type="file" hidden accept={accept} onChange={(event) => void take(event.target)} />
        {refusal && (
          <p role="alert" ref={(notice) => notice?.scrollIntoView({ block: 'nearest' })} className="scroll-my-5 text-xs leading-relaxed wrap-anywhere text-destructive-text">
            {refusal}
          </p>
        )}
      </>
    ),
    open: () => fieldRef.current!.click(),
    /** The user has gone another way. */
    forgetRefusal: () => setRefusal(null),
  }
}
