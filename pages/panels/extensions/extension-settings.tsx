/*
 * Turns the settings that extensions describe as data into the editor's own controls. A panel
 * becomes a section, and each of its fields is drawn by a control chosen by the field's type.
 * Values are read from the extension host and written straight back to it, so nothing is held
 * here; the host's change notice brings the new value back into view. Panels that name a parent
 * section are drawn inside that section by `NestedExtensionSettings`.
 */
import type { ExtensionSettingField, ExtensionSettingsPanel } from '../../extensions/contributions'
import { CrashGuard } from '../../shell/crash-guard'
import { Input } from '../../shell/ui/fields'
import { Select } from '../../shell/ui/select'
import { ColorField } from '../color-field'
import { SectionBlock } from '../section-block'
import type { ExtensionSectionId } from '../settings-section'
import { SwitchRow } from '../switch-row'
import { ValueSlider } from '../value-slider'
import { useExtensionHost } from './use-extension-host'

/**
 * Joins both ids because two extensions may use the same panel id: panel `look` of extension
 * `demo` gives `ext:demo/look`. It also serves as the React key.
 */
export const extensionSectionId = ({ extensionId, panel }: ExtensionSettingsPanel): ExtensionSectionId => `ext:${extensionId}/${panel.id}`

/** The settings that extensions add to one of the editor's own sections. */
export const NestedExtensionSettings = ({ parents }: { parents: readonly string[] }) =>
  useExtensionHost().getSettingsPanels()
    .filter(({ panel }) => panel.parentSection && parents.includes(panel.parentSection))
    .map((each) => <ExtensionSettings key={extensionSectionId(each)} {...each} />)

/** An extension describes its settings as it likes: one that can't be drawn is left out, and the editor goes on. */
export const ExtensionSettings = (panel: ExtensionSettingsPanel) => (
  <CrashGuard fallback={() => null}>
    <ExtensionPanelFields {...panel} />
  </CrashGuard>
)

function ExtensionPanelFields({ extensionId, panel }: ExtensionSettingsPanel) {
  // Besides giving the host, this subscribes the panel to it; without that, a moved slider would
  // not show its new value.
  const host = useExtensionHost()
  return (
    <SectionBlock title={panel.label}>
      {panel.fields.map((field) => (
        <Field
          key={field.id}
          field={field}
          value={host.getExtensionSetting(extensionId, field.id) ?? field.defaultValue}
          onChange={(value) => host.setExtensionSetting(extensionId, field.id, value)}
        />
      ))}
    </SectionBlock>
  )
}

interface FieldProps {
  field: ExtensionSettingField
  /**
   * May be of any type, as it comes from storage or from the extension's description, so `Field`
   * checks it before use.
   */
  value: unknown
  onChange: (value: unknown) => void
}

/**
 * `min`, `max` and `step` fall back to a range of 0 to 1 in hundredths when the field leaves them
 * out.
 */
function Field({ field, value, onChange }: FieldProps) {
  const { type, label, min = 0, max = 1, step = 0.01, options, defaultValue } = field
  // Numbers are accepted as text too; anything else, such as null or an object, becomes an empty
  // string rather than something like `[object Object]`.
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : ''
  switch (type) {
    case 'toggle':
      return <SwitchRow label={label} checked={Boolean(value)} onChange={onChange} />
    case 'slider': {
      // Takes the first that is a number: the value, then the default, then `min`. A stored `"5"`
      // is text and is passed over.
      const shown = [value, defaultValue].find((each) => typeof each === 'number') ?? min
      const decimals = stepDecimals(step)
      return <ValueSlider label={label} value={shown} min={min} max={max} step={step} formatValue={(each) => each.toFixed(decimals)} onChange={onChange} />
    }
    case 'select':
      // A select without options draws nothing.
      return options && (
        <div className="flex items-center justify-between gap-4">
          {label}
          <Select label={label} value={text} options={options} className="max-w-44" onChange={onChange} />
        </div>
      )
    case 'color':
      return <ColorField label={label} value={text} onChange={onChange} />
    case 'text':
      return (
        <label className="flex items-center justify-between gap-4">
          <span className="shrink-0">{label}</span>
          <Input value={text} className="max-w-44" onChange={(event) => onChange(event.target.value)} />
        </label>
      )
    // A type that isn't known here is left out, and the panel's other fields are still drawn.
    default:
      return null
  }
}

/** How many decimals tell the values of a slider apart. */
export function stepDecimals(step: number): number {
  // A zero, negative or non-finite step has no usable decimals, so values are shown whole.
  if (!(Number.isFinite(step) && step > 0)) return 0
  // Exponent form also covers steps that would print as `1e-7`. For 0.25 it is `2.5e-1`: one digit
  // after the point plus one for the exponent gives 2 decimals. For 0.01 it is `1e-2`, which gives
  // 0 + 2 = 2.
  const [mantissa = '', exponent = '0'] = step.toExponential().split('e')
  const digits = mantissa.split('.')[1]?.length ?? 0
  // Keeps the result between 0 and 12, so a step of 1e-15 is shown with 12 decimals.
  return Math.min(12, Math.max(0, digits - Math.min(0, Number(exponent))))
}
