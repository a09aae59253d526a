/*
 * Shows the general settings: theme, language, zoom behaviour, motion presets and the way into the
 * keyboard shortcuts. Theme and language are read from and written to their own hooks, so they
 * bypass `onChange`; connected zooms and motion presets are editor settings and go out through it.
 * No preset is stored as such. A click on a card writes the preset's values into the settings, and
 * the marked card is worked out again from those values on the next render.
 */
import { LightningIcon, WaveSineIcon } from '@phosphor-icons/react'
import { localeDisplayNames, supportedLocales } from '../../locales/catalog'
import type { EditorState } from '../model/editor-state'
import { motionPresets, type MotionPreset } from '../model/motion'
import { useI18n } from '../shell/i18n'
import { themePreferences, useTheme } from '../shell/theme'
import { Choice } from '../shell/ui/choice'
import { Select } from '../shell/ui/select'
import { KeyboardShortcutsDialog } from './keyboard-shortcuts-dialog'
import { SectionBlock } from './section-block'
import { SwitchRow } from './switch-row'

/**
 * Both writing a preset and recognising it go through this list, so a preset that was just applied
 * is found again. A key added here is written and compared at once; every preset in
 * `motionPresets` then needs a value for it. `as const` keeps the literal names from which the
 * return type of `presetSettings` is built.
 */
const presetKeys = [
  'zoomInDurationMs', 'zoomOutDurationMs', 'cursorSize', 'cursorSmoothing', 'cursorSpringStiffnessMultiplier', 'cursorSpringDampingMultiplier',
  'cursorSpringMassMultiplier', 'cursorMotionBlur', 'cursorClickBounce', 'cursorClickBounceDuration',
] as const

/**
 * Picks the listed keys out of the preset and leaves the rest of it, such as its `id`, out of the
 * editor state. `Object.fromEntries` loses the key names in its type, hence the cast.
 */
export const presetSettings = (id: MotionPreset['id']) =>
  Object.fromEntries(presetKeys.map((key) => [key, motionPresets[id][key]])) as Pick<EditorState, (typeof presetKeys)[number]>

/** The preset that all of its settings agree with; the first one when none does. */
export const activeMotionPreset = (state: EditorState): MotionPreset['id'] =>
  (['focused', 'smooth'] as const).find((id) => presetKeys.every((key) => state[key] === motionPresets[id][key])) ?? 'focused'

/**
 * Built once when the module loads, which works because the names come from the catalog and not
 * from `t`: they stay the same whichever language is chosen.
 */
const languages = supportedLocales.map((value) => ({ value, label: localeDisplayNames[value] }))

export interface GeneralSectionProps {
  state: EditorState
  /**
   * Receives just the settings that change, for example `{ connectZooms: true }` or the values of
   * one preset, so the receiver has to merge them into the state.
   */
  onChange: (settings: Partial<EditorState>) => void
  /**
   * Kept apart from `state`, with a callback of its own, since this switch does not go through the
   * editor settings.
   */
  autoZooms: { isOn: boolean; onChange: (isOn: boolean) => void }
}

/** How the application looks and behaves, whatever is open. */
export function GeneralSection({ state, onChange, autoZooms }: GeneralSectionProps) {
  const { t, locale, setLocale } = useI18n()
  const { preference, setPreference } = useTheme()
  return (
    <>
      <SectionBlock title={t('settings.sections.settings')}>
        <Choice
          label={t('editor.theme.appearance')}
          value={preference}
          options={themePreferences.map((value) => ({ value, label: t(`editor.theme.${value}`) }))}
          onChange={setPreference}
        />
        <div className="mt-1 flex items-center justify-between gap-4">
          {t('common.app.language')}
          <Select label={t('common.app.language')} value={locale} options={languages} className="w-34" onChange={setLocale} />
        </div>
      </SectionBlock>
      <SectionBlock title={t('settings.sections.zoom')}>
        <SwitchRow
          label={t('settings.effects.autoApplyFreshRecordingZooms')}
          description={t('settings.effects.autoApplyFreshRecordingZoomsDescription')}
          checked={autoZooms.isOn}
          onChange={autoZooms.onChange}
        />
        <SwitchRow
          label={t('settings.effects.connectZooms')}
          description={t('settings.effects.connectZoomsDescription')}
          checked={state.connectZooms}
          onChange={(connectZooms) => onChange({ connectZooms })}
        />
      </SectionBlock>
      <SectionBlock title={t('settings.effects.motionPresetsTitle')}>
        <MotionPresetCards active={activeMotionPreset(state)} onApply={(id) => onChange(presetSettings(id))} />
      </SectionBlock>
      <div className="flex flex-wrap items-center justify-between gap-2">
        <h3 className="text-[13px] font-semibold">{t('editor.keyboardShortcuts.title')}</h3>
        <KeyboardShortcutsDialog triggerLabel={t('editor.keyboardShortcuts.customize')} />
      </div>
    </>
  )
}

/**
 * The marked card stays clickable on purpose of the fallback: with smooth settings but a
 * `cursorSize` of 3 no preset matches, `focused` is marked all the same, and a click on it still
 * writes its values. The look of the marked card hangs on `aria-pressed`.
 */
function MotionPresetCards({ active, onApply }: { active: MotionPreset['id']; onApply: (id: MotionPreset['id']) => void }) {
  const { t } = useI18n()
  return (
    <div className="grid grid-cols-2 gap-2">
      {([['focused', LightningIcon], ['smooth', WaveSineIcon]] as const).map(([id, Icon]) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === active}
          className="flex flex-col items-start gap-1 rounded-xl border p-3 text-left transition-colors hover:bg-surface-hover aria-pressed:border-accent-text aria-pressed:bg-accent-soft"
          onClick={() => onApply(id)}
        >
          <Icon size={18} weight="bold" className="text-accent-text" />
          <span className="font-medium">{t(`settings.effects.motionPresets.${id}.label`)}</span>
          <span className="text-xs leading-snug text-muted-foreground">{t(`settings.effects.motionPresets.${id}.description`)}</span>
        </button>
      ))}
    </div>
  )
}
