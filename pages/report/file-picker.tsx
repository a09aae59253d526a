import type { Ref } from 'react'

interface FilePickerProps {
  /** A click on it opens the system's dialog. */
  ref: Ref<HTMLInputElement>
  accept: string
  onFiles: (files: File[]) => void
}

export function FilePicker({ ref, accept, onFiles }: FilePickerProps) {
  return (
    <input
      ref={ref}
      type="file"
      multiple
      hidden
      accept={accept}
      onChange={({ currentTarget }) => {
        const picked = [...currentTarget.files ?? []]
        // The same file can be picked again.
        currentTarget.value = ''
        if (picked.length) onFiles(picked)
      }}
    />
  )
}
