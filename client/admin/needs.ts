import { service } from "#libs/shared/service.ts";

/** What the tutorials for users are about: the title, the description and the keywords of each as one text. */
// Filled in client/pages/account/admin_pages.tsx
export const tutorialTexts = service<{ load(): Promise<readonly string[]> }>("tutorialTexts", { load: async () => [] });
