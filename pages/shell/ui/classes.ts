import { clsx, type ClassValue } from 'clsx'
import { twMerge } from 'tailwind-merge'

/** Joins style classes; where two set the same property, the later one wins. */
export const classes = (...values: ClassValue[]): string => twMerge(clsx(values))
