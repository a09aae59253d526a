/*
 * Offers the selects for language, style, repository and, when earlier parts exist, how the script
 * follows them. Language and style go through `narration.choose`, which also saves them, whereas
 * the parts mode is stored in the work and so holds for this recording only. All of them are
 * locked while a script is being written.
 */
import type { PartsMode, ScriptStyle } from '../../../bridge/script-records'
import { LabelledSelect } from '../labelled-select'
import { languageOptions, scriptStyles } from '../narration-choices'
import { useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'
import { forgetParts, partsModeOf } from './earlier-parts'
import { RepositoryChoice } from './repository-choice'

/**
 * Built once, as the styles are fixed; the cast is needed because `Object.entries` gives plain
 * string keys.
 */
const styles = Object.entries(scriptStyles).map(([value, { label }]) => ({ value: value as ScriptStyle, label }))

/** How the next script is written. */
export function ScriptOptions() {
  const { narration } = useNarrationPanel()
  const isWriting = useNarrationWork(({ writing }) => writing.isWriting)
  const { lang, style } = useNarration(({ choices }) => choices)
  const parts = useNarration(({ earlierParts }) => earlierParts)
  const work = useNarration((state) => state.work)
  // The mode in force, not just the stored one. With two earlier parts and nothing chosen it is
  // 'continue' if the recording was begun as the next part, otherwise 'none'; the labels then
  // speak of part 3. 'forget' is an action and is never stored as a mode.
  const partsMode = partsModeOf(useNarration((state) => state), useNarrationWork((state) => state))
  const t = useTexts()
  return (
    <div className="grid grid-cols-2 gap-2">
      <LabelledSelect
        label={t('language')} hint={t('script.languageHint')} value={lang} options={languageOptions} disabled={isWriting}
        onChange={(chosen) => narration.choose({ lang: chosen })}
      />
      <LabelledSelect
        label={t('script.style')} hint={scriptStyles[style].description} value={style} options={styles} disabled={isWriting}
        onChange={(chosen) => narration.choose({ style: chosen })}
      />
      <RepositoryChoice />
      {parts > 0 && (
        <LabelledSelect<PartsMode | 'forget'>
          label={t('script.part')} hint={t('script.partHint')} value={partsMode} disabled={isWriting} className="col-span-2"
          options={[
            { value: 'none', label: t('script.onItsOwn') },
            { value: 'continue', label: t('script.continueAsPart', { number: parts + 1 }) },
            { value: 'rewrite-all', label: t('script.rewriteParts', { number: parts + 1 }) },
            { value: 'forget', label: t('script.forgetParts') },
          ]}
          onChange={(chosen) => (chosen === 'forget' ? forgetParts(narration) : work.store.setState({ partsMode: chosen }))}
        />
      )}
    </div>
  )
}
