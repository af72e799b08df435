/** The `rel` of a link. Search engines don't follow what users wrote. */
export function linkRel(isFromUserContent: boolean): string {
  return isFromUserContent ? "ugc nofollow noopener noreferrer" : "noopener noreferrer";
}

/**
 * Whether text that somebody else wrote, an AI for one, may show this picture. Addresses in the web could carry what was
 * read here to their owner, so only those that the caller knows are allowed.
 */
export function isAllowedImageUrl(
  url: string,
  allowedUrls: readonly string[] = [],
  isUserFileUrl: (url: string) => boolean = () => false,
): boolean {
  return allowedUrls.includes(url) || isUserFileUrl(url) || /^(data:image\/|blob:)/i.test(url);
}
