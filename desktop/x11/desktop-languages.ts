/** The tag by which pages know a system locale such as "pt_BR.UTF-8"; none for "C" and what is no locale. */
function languageTag(locale: string): string[] {
  const name = locale.replace(/[.@].*/, '').replaceAll('_', '-')
  if (/^(C|POSIX)?$/.test(name)) return []
  try {
    return Intl.getCanonicalLocales(name)
  } catch {
    return []
  }
}

/** The languages that the user has chosen for the desktop, the best one first; English where none is set. */
export function desktopLanguages({ LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv): string[] {
  const [locale] = languageTag(LC_ALL || LC_MESSAGES || LANG || '')
  if (!locale) return ['en-US']
  // A language without its country leaves open how dates are written, which the locale then says.
  const preferred = LANGUAGE.split(':').flatMap(languageTag).map((tag) => locale.startsWith(`${tag}-`) ? locale : tag)
  return [...new Set([...preferred, locale])]
}
