import { useEffect, useState } from 'react'
import type { WaveformPeaks } from '../../../workers/waveform-protocol'
import { resolveSoundLevelsUrl } from '../../media/media-address'
import { WaveformPeaksGenerator } from './waveform-peaks-generator'

export interface LoadedWaveform {
  /** Grows while the sound is being read. */
  peaks: WaveformPeaks | null
  loading: boolean
}

const nothing: LoadedWaveform = { peaks: null, loading: false }
const waiting: LoadedWaveform = { peaks: null, loading: true }

const generator = new WaveformPeaksGenerator()
/** What could not be read. Else a block would ask for it each time that it comes into view. */
const failed = new Set<string>()

/** Another recording is opened: what could not be read before may be there by now. */
export const forgetFailedWaveforms = () => failed.clear()

/** How loud a media file is over its length. One without sound has no peaks, and nobody is told. */
export function useWaveformPeaks(path: string | null): LoadedWaveform {
  const [loaded, setLoaded] = useState<LoadedWaveform & { path: string } | null>(null)

  useEffect(() => {
    if (path === null) return
    let isCurrent = true
    const show = (peaks: WaveformPeaks | null, loading: boolean) => isCurrent && setLoaded({ path, peaks, loading })
    void peaksOf(path, (part) => show(part, true)).then((whole) => show(whole, false))
    return () => {
      isCurrent = false
    }
  }, [path])

  if (path === null) return nothing
  return loaded?.path === path ? loaded : waiting
}

async function peaksOf(path: string, onPart: (part: WaveformPeaks) => void): Promise<WaveformPeaks | null> {
  if (failed.has(path)) return null
  try {
    return await generator.generate(await resolveSoundLevelsUrl(path), onPart)
  } catch {
    failed.add(path)
    return null
  }
}
