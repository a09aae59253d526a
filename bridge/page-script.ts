// Runs in every page of the application before the page's own code and gives it the host's two objects.

import { SocketLink } from './page-link'
import { createPageObjects } from './page-objects'
import { behaveLikeAWindow } from './page-manners'
import { reportOutline } from './page-outline'
import type { PageSettings } from './protocol'

/** Declared around this script by whoever puts it into a page; the page itself cannot see it. */
declare const pageSettings: PageSettings

if (window === window.top && location.origin === pageSettings.origin) {
  const link = new SocketLink(pageSettings)
  Object.assign(window, createPageObjects(link))
  behaveLikeAWindow(link)
  if (pageSettings.cut) reportOutline(link)
}
