import { service } from "#libs/shared/service.ts";

/** What a person reads in a PDF, a saved web page or a text. Empty for a file without text. */
// Filled in client/start/feature_places/learning_tools.ts
export const examFiles = service<{ readText(file: File): Promise<string> }>("examFiles", {
  readText: (file) => file.text(),
});
