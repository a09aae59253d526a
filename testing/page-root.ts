import { createRoot, type Root } from 'react-dom/client'
import { onTestFinished } from 'vitest'

/** A place in the page for the views of one test. It goes with the test, and so does all that they have opened beside it. */
export function pageRoot(look: Partial<CSSStyleDeclaration> = {}): Root {
  const place = document.body.appendChild(document.createElement('div'))
  Object.assign(place.style, look)
  const root = createRoot(place)
  onTestFinished(() => {
    root.unmount()
    document.body.replaceChildren()
  })
  return root
}
