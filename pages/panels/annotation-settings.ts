import type { AnnotationRegion } from '../model/annotation'
import type { OnEdit } from './on-edit'

export interface AnnotationSettingsProps {
  annotation: AnnotationRegion
  onEdit: OnEdit
  writing: Writing
}

export interface TextToWrite {
  id: string
  typed: string
  /** The text was clicked in the picture: only the first letter brings it the keyboard. */
  isOnlyClicked?: boolean
}

/** The text that is to have the keyboard, until it does. */
export interface Writing {
  text: TextToWrite | null
  onBegin(): void
}

/** The colours that the pickers of annotations and captions offer. */
export const annotationSwatchColors = [
  '#FF0000', '#FFD700', '#00FF00', '#FFFFFF', '#0000FF', '#FF6B00', '#9B59B6', '#E91E63',
  '#00BCD4', '#FF5722', '#8BC34A', '#FFC107', '#2563EB', '#000000', '#607D8B', '#795548',
] as const

export const annotationFontStacks = [
  ['classic', 'system-ui, -apple-system, sans-serif'],
  ['editor', 'Georgia, serif'],
  ['strong', 'Impact, Arial Black, sans-serif'],
  ['typewriter', 'Courier New, monospace'],
  ['deco', 'Brush Script MT, cursive'],
  ['simple', 'Arial, sans-serif'],
  ['modern', 'Verdana, sans-serif'],
  ['clean', 'Trebuchet MS, sans-serif'],
] as const

export const annotationFontSizes = [12, 14, 16, 18, 20, 24, 28, 32, 36, 40, 48, 56, 64, 72, 80, 96, 128] as const
