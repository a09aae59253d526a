/*
 * Holds the list of installed extensions and carries out what the user does with them: refresh,
 * switch, install, uninstall and open the folder. Two sides must be kept in step: the application
 * behind `appApi`, which finds, enables and removes extensions, and the page's `extensionHost`,
 * which runs them. `load` reads the list and then lets the host follow it. Whether an extension is
 * on is asked of the host, except while it is being switched.
 */
import { useCallback, useEffect, useState } from 'react'
import { toast } from 'sonner'
import { errorText } from '../../../bridge/error-text'
import type { ExtensionManifest, InstalledExtension } from '../../../bridge/extension-records'
import { extensionHost } from '../../extensions/extension-host'
import { forgetImagesIn } from '../../render/assets/asset-sources'
import { useScopedTranslator } from '../../shell/i18n'
import { pageObjects } from '../../shell/page-objects'
import { useExtensionHost } from './use-extension-host'

/**
 * Goes by what the host has active at this moment, not by the status in the list.
 */
const isRunning = ({ id }: ExtensionManifest) => extensionHost.getActiveExtensions().some(({ manifest }) => manifest.id === id)

/** Starts the extension's newest version, after whatever runs of it. */
async function start(extension: InstalledExtension): Promise<void> {
  // The order matters: the running copy is stopped and the pictures kept from its folder are
  // dropped before the new one is enabled and activated, so nothing old is mixed with it.
  const { id } = extension.manifest
  try {
    await extensionHost.deactivateExtension(id)
    forgetImagesIn(extension.path)
    await pageObjects.appApi?.extensionsEnable(id)
    await extensionHost.activateExtension(extension)
  } catch (error) {
    // Takes back the enabling, so an extension that failed to start isn't left enabled. A failure
    // of this call is swallowed, so that the caller gets the error that came first.
    await pageObjects.appApi?.extensionsDisable(id).catch(() => {})
    throw error
  }
}

/** The extensions that there are, and what the user does with them. Each failure is told. */
export function useExtensions() {
  const t = useScopedTranslator('extensions')
  // Called only for its subscription: it redraws the caller when the host changes, and `isOn` then
  // reads the new state.
  useExtensionHost()
  /** Null until the folders have been read. */
  const [extensions, setExtensions] = useState<InstalledExtension[] | null>(null)
  /** What the user wants of those that are being switched. */
  const [switching, setSwitching] = useState<ReadonlyMap<string, boolean>>(new Map())
  const [isRefreshing, setIsRefreshing] = useState(false)
  const [isInstalling, setIsInstalling] = useState(false)

  const load = useCallback(async () => {
    // Without `appApi` the list is empty rather than null, so the panel doesn't go on loading.
    const found = (await pageObjects.appApi?.extensionsDiscover()) ?? []
    // Set before the host is synced, so the list appears at once and stays even when the syncing
    // fails.
    setExtensions(found)
    await extensionHost.syncConfiguredExtensions(found)
  }, [])

  const tellUnread = useCallback((error: unknown) => {
    // Ends the first loading with an empty list, but keeps a list that was read earlier.
    setExtensions((known) => known ?? [])
    toast.error(t('toast.refreshFailed'), { description: t('toast.refreshFailedNext', undefined, { reason: errorText(error) }) })
  }, [t])

  useEffect(() => {
    load().catch(tellUnread)
  }, [load, tellUnread])

  const tellNotStarted = ({ manifest: { name } }: InstalledExtension, error: unknown) =>
    toast.error(t('toast.enableFailed'), { description: t('toast.enableFailedNext', undefined, { name, reason: errorText(error) }) })

  return {
    extensions,
    isRefreshing,
    isInstalling,
    // While a switch is under way the wanted state is shown, so the control answers at once; if it
    // fails, the entry is removed and the host's real state shows again.
    isOn: ({ manifest }: InstalledExtension) => switching.get(manifest.id) ?? isRunning(manifest),

    async refresh(): Promise<void> {
      setIsRefreshing(true)
      try {
        await load()
        toast.success(t('toast.refreshed'))
      } catch (error) {
        tellUnread(error)
      } finally {
        setIsRefreshing(false)
      }
    },

    async toggle(extension: InstalledExtension): Promise<void> {
      const { id } = extension.manifest
      // A second press is ignored until the first has finished.
      if (switching.has(id)) return
      const turnsOn = !isRunning(extension.manifest)
      // A new map is needed for React to notice the change; copying the old one keeps other
      // extensions that are being switched.
      setSwitching((others) => new Map(others).set(id, turnsOn))
      try {
        if (turnsOn) await start(extension)
        else {
          await extensionHost.deactivateExtension(id)
          await pageObjects.appApi?.extensionsDisable(id)
        }
      } catch (error) {
        if (turnsOn) tellNotStarted(extension, error)
        else toast.error(t('toast.disableFailed'), { description: t('toast.disableFailedNext', undefined, { reason: errorText(error) }) })
      } finally {
        setSwitching((others) => new Map([...others].filter(([other]) => other !== id)))
      }
    },

    async install(): Promise<void> {
      setIsInstalling(true)
      const tellNotInstalled = (reason: string) =>
        toast.error(t('toast.installFailed'), { description: t('toast.installFailedNext', undefined, { reason }) })
      try {
        const answer = await pageObjects.appApi?.extensionsInstallFromFolder()
        if (!answer?.success) {
          // A missing `appApi` and a cancelled choice of folder both end quietly; any other reason
          // is told.
          if (answer && answer.reason !== 'cancelled') tellNotInstalled(answer.reason)
          return
        }
        // Both outcomes are handled here, so a failed start is told as such and not as a failed
        // installation, and the list is reloaded either way.
        await start(answer.extension).then(
          () => toast.success(t('toast.installedAndEnabled')),
          (error: unknown) => tellNotStarted(answer.extension, error),
        )
        await load().catch(tellUnread)
      } catch (error) {
        tellNotInstalled(errorText(error))
      } finally {
        setIsInstalling(false)
      }
    },

    async uninstall({ path, manifest: { id, name } }: InstalledExtension): Promise<void> {
      // A call that throws becomes null and is treated like an answer without success.
      const answer = await pageObjects.appApi?.extensionsUninstall(id).catch(() => null)
      if (answer?.canceled) return
      if (!answer?.success) {
        // The list is read again because a failed removal may have changed what is there.
        await load().catch(tellUnread)
        toast.error(t('toast.uninstallFailed', undefined, { name }), { description: t('toast.uninstallFailedNext') })
        return
      }
      // Reached only after the removal has succeeded, so an extension whose removal was cancelled
      // or failed isn't stopped here.
      forgetImagesIn(path)
      await extensionHost.deactivateExtension(id)
      await load().catch(tellUnread)
      toast.success(t('toast.uninstalled', undefined, { name }))
    },

    async openFolder(): Promise<void> {
      const answer = await pageObjects.appApi?.extensionsOpenDirectory().catch(() => null)
      if (!answer?.success) toast.error(t('toast.openFolderFailed'), { description: t('toast.openFolderFailedNext') })
    },
  }
}

export type Extensions = ReturnType<typeof useExtensions>
