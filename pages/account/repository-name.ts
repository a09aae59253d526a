// Repositories are named as "owner/repository".

const lastSlash = (slug: string | null | undefined) => slug?.lastIndexOf('/') ?? -1

/**
 * Without a slash lastSlash is -1, so slice(0) keeps everything.
 */
export const repoShortName = (slug: string | null | undefined): string => slug?.slice(lastSlash(slug) + 1) ?? ''

/**
 * Clamped, since slice(0, -1) would keep all but the last character.
 */
export const repoOwnerName = (slug: string | null | undefined): string => slug?.slice(0, Math.max(0, lastSlash(slug))) ?? ''
