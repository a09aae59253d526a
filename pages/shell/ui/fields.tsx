/*
 * Label, input and text area in a common look. Other props go to the native element, and the
 * caller's classes win over the built-in ones.
 */
import type { ComponentProps } from 'react'
import { classes } from './classes'

/**
 * The dimmed look needs the control to be an earlier sibling with the class "peer".
 */
export function Label({ className, ...rest }: ComponentProps<'label'>) {
  return (
    <label
      className={classes('text-[13px] leading-none font-medium peer-disabled:cursor-not-allowed peer-disabled:opacity-60', className)}
      {...rest}
    />
  )
}
Label.displayName = 'Label'

/**
 * Shared by both fields; each adds its own height or padding after it.
 */
const fieldLook = [
  'w-full min-w-0 rounded-lg border bg-surface px-2.5 text-foreground shadow-low transition-colors outline-none select-text placeholder:text-faint-foreground',
  'hover:border-border-strong focus-visible:border-ring focus-visible:ring-3 focus-visible:ring-ring/20',
  'disabled:cursor-not-allowed disabled:opacity-60 aria-invalid:border-destructive',
]

/**
 * The direction follows the text that is typed, unless the caller passes another dir.
 */
export function Input({ className, ...rest }: ComponentProps<'input'>) {
  return <input dir="auto" className={classes(fieldLook, 'h-8', className)} {...rest} />
}
Input.displayName = 'Input'

export function Textarea({ className, ...rest }: ComponentProps<'textarea'>) {
  return <textarea dir="auto" className={classes(fieldLook, 'resize-none py-1.5 leading-snug', className)} {...rest} />
}
Textarea.displayName = 'Textarea'
