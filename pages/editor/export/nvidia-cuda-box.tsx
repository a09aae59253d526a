/*
 * Draws the switch for composing films with CUDA, with its title, badge and hint. It is fully
 * controlled by the toggle it is given.
 */
import { useI18n } from '../../shell/i18n'
import { Switch } from '../../shell/ui/switch'
import type { NvidiaCudaExportToggle } from './nvidia-cuda-export'

/** Only where the host can compose films on an NVIDIA card. */
export function NvidiaCudaBox({ experimentalNvidiaCudaExport, setExperimentalNvidiaCudaExport }: NvidiaCudaExportToggle) {
  // Availability is not looked at here, so the caller decides whether the box appears. The switch
  // shows what the props say, so a press that the setter turns down leaves it off.
  const { t } = useI18n()
  return (
    <div className="flex items-center justify-between gap-4 rounded-lg bg-muted px-3 py-2">
      <div>
        <h3 className="flex items-center gap-2 text-[13px] font-medium">
          {t('settings.export.nvidiaCuda.title')}
          <span className="rounded-full bg-background px-2 py-0.5 text-[11px] font-medium text-muted-foreground">{t('settings.export.nvidiaCuda.badge')}</span>
        </h3>
        <p className="mt-0.5 text-xs text-muted-foreground">{t('settings.export.nvidiaCuda.hint')}</p>
      </div>
      <Switch aria-label={t('settings.export.nvidiaCuda.toggle')} checked={experimentalNvidiaCudaExport} onCheckedChange={setExperimentalNvidiaCudaExport} />
    </div>
  )
}
