/*
 * Turns one captured step into a line of text, dropping parts that are absent, empty or zero.
 */
import type { CapturedEvent } from '../../bridge/records'

/** One browser step as an agent reads it, in columns. */
export function formatEventLine({ t, type, label, tag, meta, preview, note, durationMs, url }: CapturedEvent): string {
  // Without `meta` this is undefined, and the section is left out below.
  const section = (meta as { section?: unknown } | undefined)?.section
  return [
    `${(t / 1000).toFixed(1).padStart(6)}s`,
    type.padEnd(8),
    label && JSON.stringify(label),
    tag && `<${tag}>`,
    section && `in "${section}"`,
    preview && `typed ${JSON.stringify(preview)}`,
    note && `note: ${JSON.stringify(note)}`,
    durationMs && `(${Math.round(durationMs / 1000)}s)`,
    type === 'navigate' && url,
  ].filter(Boolean).join(' ')
}
