import type { QueryExpressionType } from "./search_query.ts";
import { FieldType } from "./stored_codes.ts";

export interface ColumnKind {
  /** Where kinds are chosen: an English text for `translate`. Without one it cannot be chosen. */
  name?: string;
  /** What its cells show. */
  content: "text" | "number" | "box" | "options" | "day" | "picture" | "sound" | "time";
  /** How something comes into a cell. What is computed cannot be changed. */
  entry: "typed" | "chosen" | "computed";
  /** A cell can have more than one value. */
  hasSeveral?: boolean;
  /** AI can find the values. */
  canBeFilled?: boolean;
  /** What queries can ask of its cells. They begin with the first. */
  questions: readonly QueryExpressionType[];
}

/** In the order in which they are offered. */
export const columnKinds: Readonly<Record<FieldType, ColumnKind>> = {
  [FieldType.TEXT]: {
    name: "Text",
    content: "text",
    entry: "typed",
    canBeFilled: true,
    questions: ["Text", "Reference"],
  },
  /** The second half of the row itself. */
  [FieldType.DEFINITION]: {
    name: "Definition",
    content: "text",
    entry: "typed",
    canBeFilled: true,
    questions: ["Text"],
  },
  [FieldType.NUMBER]: {
    name: "Number",
    content: "number",
    entry: "typed",
    canBeFilled: true,
    questions: ["Number"],
  },
  [FieldType.CHECKBOX]: { name: "Checkbox", content: "box", entry: "chosen", questions: ["Checkbox"] },
  [FieldType.SINGLE_SELECT]: {
    name: "Single select",
    content: "options",
    entry: "chosen",
    canBeFilled: true,
    questions: ["SingleSelect"],
  },
  [FieldType.MULTI_SELECT]: {
    name: "Multi select",
    content: "options",
    entry: "chosen",
    hasSeveral: true,
    canBeFilled: true,
    questions: ["MultiSelect"],
  },
  [FieldType.DATE]: { name: "Date", content: "day", entry: "chosen", questions: ["Date"] },
  [FieldType.IMAGE]: { name: "Image", content: "picture", entry: "chosen", hasSeveral: true, questions: ["Object"] },
  [FieldType.AUDIO]: { name: "Audio", content: "sound", entry: "chosen", questions: ["Object"] },
  [FieldType.URL]: { name: "Web address", content: "text", entry: "typed", questions: ["Text"] },
  [FieldType.CREATED_AT]: { name: "Created", content: "time", entry: "computed", questions: ["Date"] },
  [FieldType.LAST_UPDATED]: { name: "Last edited", content: "time", entry: "computed", questions: ["Date"] },
  /** The names of the rows. */
  [FieldType.TITLE]: {
    content: "text",
    entry: "typed",
    questions: [
      "Text",
      "Reference",
      "Tag",
      "TagWithoutInheritance",
      "Portal",
      "Connection",
      "ZibType",
      "IsDescendantOf",
      "InDocument",
    ],
  },
  [FieldType.IMPLICIT_TEXT]: { content: "text", entry: "typed", questions: ["Text"] },
};

/** What another version has stored is text as well. */
export const columnKindOf = (type: FieldType | null | undefined): ColumnKind =>
  columnKinds[type ?? FieldType.TEXT] ?? columnKinds[FieldType.IMPLICIT_TEXT];
