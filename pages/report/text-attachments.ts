/** Files that the assistant can read. */
export const textAttachmentExtensions = [
  '.html', '.htm', '.txt', '.md', '.json', '.xml', '.log', '.yml', '.yaml', '.csv', '.har', '.js', '.mjs', '.cjs', '.ts', '.tsx', '.jsx', '.css', '.scss', '.py', '.sh',
]

/**
 * Only the end of the name counts, in any case: "Trace.HAR" is one, "notes.txt.zip" is not.
 */
export const isTextAttachment = (name: string) => textAttachmentExtensions.some((extension) => name.toLowerCase().endsWith(extension))
