/**
 * Lists of knowledge bases name whole paths. One that ends like the usual place was noted in a home folder with another name,
 * before everything was moved or copied from there.
 */
export function isNotedInFormerHome(noted: string, usualFolder: string): boolean {
  const ending = (folder: string) => folder.split(/[\\/]/).slice(-2).join("/");
  return noted !== usualFolder && ending(noted) === ending(usualFolder);
}
