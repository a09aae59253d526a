// What people report, in the order in which it is offered.

import { BugIcon, GaugeIcon, QuestionIcon, ShieldIcon, SidebarSimpleIcon, StarIcon, type Icon } from '@phosphor-icons/react'
import type { FeedbackKind } from '../../bridge/report-records'
import type { ReportSeverity } from './report-options'

interface KindWording { label: string; icon: Icon; placeholder: string }

/**
 * A kind added to FeedbackKind does not compile until it has wording here, so the lookups below
 * find an entry for each kind. The order of the keys counts: Object.keys gives them as written, so
 * feedbackKinds begins with BUG and ends with QUESTION.
 */
const wording: Record<FeedbackKind, KindWording> = {
  BUG: { label: 'Bug Report', icon: BugIcon, placeholder: 'What went wrong? Describe it or paste an error...' },
  FEATURE_REQUEST: { label: 'Feature Request', icon: StarIcon, placeholder: "Describe the feature you'd like..." },
  UI_IMPROVEMENT: { label: 'UI Improvement', icon: SidebarSimpleIcon, placeholder: 'What looks off? Describe the visual issue...' },
  PERFORMANCE: { label: 'Performance', icon: GaugeIcon, placeholder: "What's slow? Describe when it happens..." },
  SECURITY: { label: 'Security', icon: ShieldIcon, placeholder: 'Describe the security concern...' },
  QUESTION: { label: 'Question', icon: QuestionIcon, placeholder: 'What would you like to know?' },
}

/**
 * Object.keys is typed as string[]; the cast holds because the record has exactly the kinds as its
 * keys.
 */
export const feedbackKinds = Object.keys(wording) as FeedbackKind[]
export const feedbackKindLabel = (kind: FeedbackKind) => wording[kind].label
export const feedbackKindIcon = (kind: FeedbackKind) => wording[kind].icon
export const descriptionPlaceholder = (kind: FeedbackKind) => wording[kind].placeholder

export const severityLabels: Record<ReportSeverity, string> = { low: 'Low', medium: 'Medium', high: 'High', critical: 'Critical' }
/**
 * Mildest first, from the order of the keys above: moving one there moves it here.
 */
export const severities = Object.keys(severityLabels) as ReportSeverity[]
