/*
 * Shows the settings of the selected annotation with some tips below, or nothing when no
 * annotation is selected. The tabs are also the switch for its type: activating one edits the
 * document, and the type found there decides both which tab is open and which settings component
 * is drawn. That component gets the same onEdit and edits the document directly.
 */
import { Tabs } from 'radix-ui'
import type { ComponentType } from 'react'
import { annotationTypes, type AnnotationType } from '../model/annotation'
import { setAnnotationType } from '../model/annotation-edits'
import type { SeenRecording } from '../model/annotation-place'
import type { EditorDocument } from '../model/editor-document'
import { selectedId } from '../model/selection'
import { useScopedTranslator } from '../shell/i18n'
import { TabsContent, TabsList, TabsTrigger } from '../shell/ui/tabs'
import { AnnotationArrowSettings } from './annotation-arrow-settings'
import { AnnotationBlurSettings } from './annotation-blur-settings'
import { AnnotationImageSettings } from './annotation-image-settings'
import type { AnnotationSettingsProps, Writing } from './annotation-settings'
import { AnnotationTextSettings } from './annotation-text-settings'
import type { OnEdit } from './on-edit'
import { SectionBlock } from './section-block'

/**
 * Being a Record over AnnotationType, this fails to compile when a type is added without settings.
 * The arrow settings serve the type 'figure'.
 */
const settingsOf: Readonly<Record<AnnotationType, ComponentType<AnnotationSettingsProps>>> = {
  text: AnnotationTextSettings,
  image: AnnotationImageSettings,
  figure: AnnotationArrowSettings,
  blur: AnnotationBlurSettings,
}

export interface AnnotationSectionProps {
  document: EditorDocument
  onEdit: OnEdit
  /**
   * Handed through to the settings, where only those for text make use of it.
   */
  writing: Writing
  /** Where the preview shows the recording at this moment. */
  seenRecording: () => SeenRecording | null
}

/** The selected annotation: what it is, and how it looks. */
export function AnnotationSection({ document, onEdit, writing, seenRecording }: AnnotationSectionProps) {
  const t = useScopedTranslator('editor')
  // Looked up at each render, so an annotation that has left the document takes its panel with it.
  const annotation = document.annotationRegions.find(({ id }) => id === selectedId(document, 'annotation'))
  if (!annotation) return null
  const { id, type } = annotation
  // The capital letter matters: JSX would take a lower-case name for an HTML tag.
  const Settings = settingsOf[type]
  // The key on Settings mounts it afresh when another annotation of the same type is selected, so
  // no local state or text field is carried from one to the next. seenRecording is called when a
  // tab is activated, not while drawing, so the edit gets the place the recording has at that
  // moment.
  return (
    <>
      <SectionBlock title={t('annotations.settings')} badge={t('annotations.active')}>
        {/* The arrow keys only lead from tab to tab: each press would turn the annotation into something else. */}
        <Tabs.Root activationMode="manual" value={type} onValueChange={(next) => onEdit((current) => setAnnotationType(current, id, next as AnnotationType, seenRecording()))}>
          <TabsList className="flex w-full">
            {annotationTypes.map((each) => (
              <TabsTrigger key={each} value={each} className="flex-auto px-0.5 text-xs">
                {t(`annotations.${each === 'figure' ? 'arrow' : each}`)}
              </TabsTrigger>
            ))}
          </TabsList>
          <TabsContent value={type} className="flex flex-col gap-3">
            <Settings key={id} annotation={annotation} onEdit={onEdit} writing={writing} />
          </TabsContent>
        </Tabs.Root>
      </SectionBlock>
      <section aria-label={t('annotations.shortcutsAndTips')} className="rounded-lg bg-muted px-3 py-2.5 text-xs leading-snug text-muted-foreground">
        <h3 className="mb-1 font-medium text-foreground">{t('annotations.shortcutsAndTips')}</h3>
        <ul className="list-disc space-y-1 pl-3.5">
          <li>{t('annotations.tipSelectAnnotation')}</li>
          <li>{t('annotations.tipCycleForward')}</li>
          <li>{t('annotations.tipCycleBackward')}</li>
        </ul>
      </section>
    </>
  )
}
