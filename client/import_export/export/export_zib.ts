/*
 * Saves a knowledge base or one document in a chosen format. `exportZib` registers the running
 * export, hands a task to the entry of `exportFormats` and takes the registration back once the
 * promise settles. The entries load their writers by dynamic import, so choosing a format is what
 * loads its code. Formats made of document files share `saveDocuments`, and the two JSON formats
 * share `saveBackup`.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import type { TreeFormatter } from "./tree_formatters.ts";

/**
 * Each key equals its value, so `keyof typeof` describes the values too. A name added here needs
 * an entry in `exportFormats`, or its `Record` type no longer compiles.
 */
export const FormatterName = {
  JSON: "JSON",
  GRAPH_JSON: "GRAPH_JSON",
  MARKDOWN: "MARKDOWN",
  HTML: "HTML",
  TEXT: "TEXT",
  OPML: "OPML",
  DOCX: "DOCX",
  ANKI: "ANKI",
} as const;
export type FormatterName = keyof typeof FormatterName;

export interface ExportZibOptions {
  knowledgeBaseId: string;
  /**
   * Without it, `exportZib` writes plain text.
   */
  formatterName?: FormatterName;
  /** Only this document. */
  documentZibToExport?: ZibObject;
  /** From 0 to 1. */
  setProgress?(done: number): void;
}

interface ExportTask {
  knowledgeBaseId: string;
  document?: ZibObject;
  setProgress?(done: number): void;
}

interface ExportFormat {
  /** English texts for `translate`. */
  label: string;
  hint: string;
  /** Answers the folder. */
  save(task: ExportTask): Promise<string | undefined>;
}

/**
 * Both JSON formats are the same backup and differ in `stripText` alone.
 */
const saveBackup = async (task: ExportTask, stripText: boolean) =>
  (await import("../backup/write_backup.ts")).writeJsonBackup({ ...task, stripText });

/**
 * A type query: it is erased, and doesn't load the module by itself.
 */
type Formatters = typeof import("./tree_formatters.ts");
/**
 * `choose` gets the module after it has loaded, so an entry can pick its formatter without a
 * static import.
 */
async function saveDocuments(task: ExportTask, choose: (formatters: Formatters) => TreeFormatter) {
  const formatter = choose(await import("./tree_formatters.ts"));
  return (await import("./export_documents.ts")).exportDocuments(formatter, task);
}

/** In the order in which they are offered. */
export const exportFormats: Readonly<Record<FormatterName, ExportFormat>> = {
  JSON: {
    label: "Backup",
    hint: "All notes, cards and pictures, to be imported again anywhere",
    save: (task) => saveBackup(task, false),
  },
  MARKDOWN: {
    label: "Markdown",
    hint: "Files that most programs for notes can read",
    save: (task) => saveDocuments(task, ({ markdownFormatter }) => markdownFormatter),
  },
  ANKI: {
    label: "Anki package",
    hint: "The cards, with their pictures, to be practiced there",
    save: async (task) => (await import("../anki/export_package.ts")).exportAnkiPackage(task),
  },
  DOCX: {
    label: "Word documents",
    hint: "For word processors, with pictures",
    async save(task) {
      const { docxFormatter } = await import("./docx_formatter.ts");
      // This formatter has a module of its own, so the function ignores the formatters it is
      // given.
      return saveDocuments(task, () => docxFormatter);
    },
  },
  HTML: {
    label: "Web pages",
    hint: "To be read in a browser, or printed",
    save: (task) => saveDocuments(task, ({ htmlFormatter }) => htmlFormatter),
  },
  TEXT: {
    label: "Plain text",
    hint: "Words alone",
    save: (task) => saveDocuments(task, ({ textFormatter }) => textFormatter),
  },
  OPML: {
    label: "OPML",
    hint: "For other outliners",
    save: (task) => saveDocuments(task, ({ opmlFormatter }) => opmlFormatter),
  },
  GRAPH_JSON: {
    label: "Structure without texts",
    hint: "To show somebody a problem: how notes and cards hang together, but none of their words",
    save: (task) => saveBackup(task, true),
  },
};

/** Saves a knowledge base, or one document, as a file of the user's. Answers its folder, or nothing when they changed their mind. */
export function exportZib({
  knowledgeBaseId,
  formatterName = FormatterName.TEXT,
  documentZibToExport: document,
  setProgress,
}: ExportZibOptions): Promise<string | undefined> {
  // The entry reports nothing unwritten and has nothing to write. It is there for its question,
  // which has to stay registered as long as the export runs.
  const forget = unwrittenWork.add({
    has: () => false,
    write: async () => {},
    question: () => translate("An export is running. Do you want to end it? Nothing is saved then."),
  });
  // `finally` runs after success, a change of mind and failure alike, and passes the folder or the
  // error on. The `save` functions lead into async ones, so a failed import arrives here as a
  // rejection too.
  return exportFormats[formatterName].save({ knowledgeBaseId, document, setProgress }).finally(forget);
}
