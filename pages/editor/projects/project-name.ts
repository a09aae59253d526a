import type { OpenedWork } from '../session/editor-session'
import { pathBaseName } from '../../model/wording'
import { recordingDateFromName, shortDateTimeLabel } from '../../home/library/labels'

/** The file's name as the user gave it; empty when there is none. */
export const projectDisplayName = (projectPath: string | null, sourcePath: string | null) =>
  projectPath ? pathBaseName(projectPath).replace(/\.(tavrix|kestova|lumenfold)$/i, '') : pathBaseName(sourcePath ?? '').replace(/(?<=.)\.[^.]*$/, '')

/** A recording that nobody has named yet is better known by its date. */
export const headerName = (displayName: string) =>
  /^recording-\d{13}$/.test(displayName) ? shortDateTimeLabel(recordingDateFromName(displayName, 0)) : displayName

/** Times stay readable where a name may not hold colons. */
export const withoutColons = (name: string) => name.replace(/(?<=\d):(?=\d)/g, '.')

type NamedWork = Pick<OpenedWork, 'projectPath' | 'sourcePath'> | null

export const nameInHeader = (work: NamedWork) => headerName(projectDisplayName(work?.projectPath ?? null, work?.sourcePath ?? null))

/** For what is made of a project, by the name that the header shows. Not every disk takes every sign. */
export const nameForFile = (work: NamedWork) =>
  withoutColons(nameInHeader(work)).replace(/[<>:"/\\|?*]/g, '').replace(/\s+/g, ' ')
