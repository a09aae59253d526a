import type { WrenlowApi } from '../../bridge/operations'
import { pageObjects } from '../shell/page-objects'

/** The way to the companion service; null in a page that was opened outside the application. */
export const getReporterBridge = (): WrenlowApi | null => pageObjects.wrenlow ?? null
