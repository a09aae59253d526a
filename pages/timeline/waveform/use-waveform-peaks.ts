import { useEffect, useState } from 'react'
import type { WaveformPeaks } from '../../../workers/waveform-protocol'
import { resolveSoundLevelsUrl } from '../../media/media-address'
import { WaveformPeaksGenerator } from './waveform-peaks-generator'

export interface WaveformOptions {
  /** Tried in order where the sound cannot be read. */
  fallbackResources?: readonly string[]
  /** What could not be read is tried again when this changes: files beside a recording may come after it. */
  refreshKey?: number
}

export interface LoadedWaveform {
  /** Grows while the sound is being read. */
  peaks: WaveformPeaks | null
  loading: boolean
}

const generator = new WaveformPeaksGenerator()
/** The refresh key with which a sound could not be read. */
const failures = new Map<string, number>()

/** The loudness of a media file over its length; a path or an address. A file without sound has none, and nobody is told. */
export function useWaveformPeaks(resource: string | null, { fallbackResources = [], refreshKey = 0 }: WaveformOptions = {}): LoadedWaveform {
  const wanted = JSON.stringify(resource === null ? [] : [resource, ...fallbackResources])
  const [loaded, setLoaded] = useState<LoadedWaveform & { wanted: string } | null>(null)

  useEffect(() => {
    let isCurrent = true
    const show = (peaks: WaveformPeaks | null, loading: boolean) => isCurrent && setLoaded({ wanted, peaks, loading })
    const load = async () => {
      for (const candidate of new Set<string>(JSON.parse(wanted))) {
        const peaks = await peaksOf(candidate, refreshKey, (part) => show(part, true))
        if (peaks || !isCurrent) return show(peaks, false)
      }
      show(null, false)
    }
    void load()
    return () => {
      isCurrent = false
    }
  }, [wanted, refreshKey])

  return loaded?.wanted === wanted ? loaded : { peaks: null, loading: resource !== null }
}

async function peaksOf(resource: string, refreshKey: number, onPart: (part: WaveformPeaks) => void): Promise<WaveformPeaks | null> {
  if (failures.get(resource) === refreshKey) return null
  try {
    return await generator.generate(await resolveSoundLevelsUrl(resource), onPart)
  } catch {
    failures.set(resource, refreshKey)
    return null
  }
}
