/**
 * The operations on texts under one name: `import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts"`. All of it
 * loads with the first screen, so what a single feature needs (`private_info.ts`) is not among them.
 */
export * from "./clozes.ts";
export * from "./elements.ts";
export * from "./html.ts";
export * from "./markdown.ts";
export * from "./marks.ts";
export * from "./parsing.ts";
export {
  deepGetZibIdsFromRichText,
  richTextToString as toString,
  toStringAsync,
  toStringWithoutMedia,
} from "./plain_text.ts";
export * from "./positions.ts";
export * from "./splitting.ts";
export * from "./tidying.ts";
export * from "./zib_references.ts";
