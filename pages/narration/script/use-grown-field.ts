import { useLayoutEffect, type RefObject } from 'react'
import { clampRange } from '../../model/values'

const LOWEST_PX = 140
const HIGHEST_PX = 300

/** Lets a text field be as high as its text, within bounds. */
export function useGrownField(field: RefObject<HTMLTextAreaElement | null>, text: string): void {
  useLayoutEffect(() => {
    const element = field.current
    if (!element) return
    element.style.height = '0'
    element.style.height = `${clampRange(element.scrollHeight + element.offsetHeight - element.clientHeight, LOWEST_PX, HIGHEST_PX)}px`
  }, [field, text])
}
