import { service } from "#libs/shared/service.ts";

/** What the tutorials for users are about: the title, the description and the keywords of each as one text. */
export const tutorialTexts = service<{ load(): Promise<readonly string[]> }>("tutorialTexts", { load: async () => [] });
