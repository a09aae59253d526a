/**
 * Lets this window take no clicks and keys while another one opens from it: they are meant for that one. What has failed
 * to open leaves the window as it was.
 */
export async function restWhile<Answer>(open: () => Promise<Answer>): Promise<Answer> {
  const { body, activeElement } = document
  body.inert = true
  try {
    return await open()
  } finally {
    body.inert = false
    if (activeElement instanceof HTMLElement) activeElement.focus()
  }
}
