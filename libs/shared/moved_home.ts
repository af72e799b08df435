/** The folder of a knowledge base that is only on this computer, as the list of them has it. */
export interface NotedFolder {
  directory?: string;
  /** The user has pointed at that folder since the notes lie there. */
  isChosenFolder?: boolean;
}

/**
 * Lists of knowledge bases name whole paths. One that ends like the usual place was noted in a home folder with another name,
 * before everything was moved or copied from there.
 */
export function isNotedInFormerHome({ directory = "", isChosenFolder }: NotedFolder, usualFolder: string): boolean {
  const ending = (folder: string) => folder.split(/[\\/]/).slice(-2).join("/");
  return !isChosenFolder && directory !== usualFolder && ending(directory) === ending(usualFolder);
}
