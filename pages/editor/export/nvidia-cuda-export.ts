/*
 * Joins a stored setting with the host's answer about its hardware. Components use the hook, which
 * asks once on mount; other code awaits the combined answer, which reads both afresh.
 */
import { useEffect, useState } from 'react'
import { readAppSetting, writeAppSetting } from '../../shell/app-setting'
import { pageObjects } from '../../shell/page-objects'

const cudaExportSettingKey = 'tavrix.export.experimentalNvidiaCuda'

/**
 * Only a stored true counts, so a setting never written means off.
 */
const isSwitchedOn = () => readAppSetting(cudaExportSettingKey) === true

/** Whether this machine can compose films on an NVIDIA card. */
async function isAvailable(): Promise<boolean> {
  // No host, a failed call and a missing capability all end as false.
  const answer = await pageObjects.appApi?.getNativeExportCapabilities().catch(() => null)
  return answer?.capabilities?.nvidiaCuda.available === true
}

/** The switch keeps its place on a machine that has lost its card, and means nothing there. */
export const isNvidiaCudaExportWanted = async (): Promise<boolean> => isSwitchedOn() && isAvailable()

export interface NvidiaCudaExportToggle {
  nvidiaCudaExportAvailable: boolean
  experimentalNvidiaCudaExport: boolean
  setExperimentalNvidiaCudaExport: (isOn: boolean) => void
}

export function useNvidiaCudaExportToggle({ onEnabled }: { onEnabled?: () => void } = {}): NvidiaCudaExportToggle {
  const [nvidiaCudaExportAvailable, setAvailable] = useState(false)
  // The function itself is passed, so the setting is read on the first render only.
  const [isOn, setOn] = useState(isSwitchedOn)
  useEffect(() => {
    let isMounted = true
    void isAvailable().then((available) => isMounted && setAvailable(available))
    return () => {
      isMounted = false
    }
  }, [])
  return {
    nvidiaCudaExportAvailable,
    experimentalNvidiaCudaExport: nvidiaCudaExportAvailable && isOn,
    setExperimentalNvidiaCudaExport(value) {
      // Until the host has said yes, switching on stores false and onEnabled is not called.
      const wanted = value && nvidiaCudaExportAvailable
      setOn(wanted)
      writeAppSetting(cudaExportSettingKey, wanted)
      if (wanted) onEnabled?.()
    },
  }
}
