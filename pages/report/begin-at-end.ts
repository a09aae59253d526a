/** As a text field's `ref`: whoever types at once goes on with what stands there. */
export function beginAtEnd(field: HTMLTextAreaElement | null): void {
  field?.focus()
  field?.setSelectionRange(field.value.length, field.value.length)
}
