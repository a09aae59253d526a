import { readAppSetting, writeAppSetting } from '../../shell/app-setting'

export const cudaExportSettingKey = 'tavrix.export.experimentalNvidiaCuda'

/** Whether this machine can compose films on an NVIDIA card. */
export async function isNvidiaCudaExportAvailable(): Promise<boolean> {
  const answer = await window.appApi?.getNativeExportCapabilities().catch(() => null)
  return answer?.capabilities?.nvidiaCuda.available === true
}

export const isNvidiaCudaExportSwitchedOn = (): boolean => readAppSetting(cudaExportSettingKey) === true
export const switchNvidiaCudaExport = (isOn: boolean): boolean => writeAppSetting(cudaExportSettingKey, isOn)

/** The switch keeps its place on a machine that has lost its card, and means nothing there. */
export const isNvidiaCudaExportWanted = async (): Promise<boolean> => isNvidiaCudaExportSwitchedOn() && isNvidiaCudaExportAvailable()
