import type { ZibObject } from "#client/model/zib/zib_object.ts";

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
  formatterName?: FormatterName;
  /** Only this document. */
  documentZibToExport?: ZibObject;
  /** From 0 to 1. */
  setProgress?(done: number): void;
}

/** Saves a knowledge base, or one document, as a file of the user's. Answers its folder, or nothing when they changed their mind. */
export async function exportZib({
  knowledgeBaseId,
  formatterName = FormatterName.TEXT,
  documentZibToExport: document,
  setProgress,
}: ExportZibOptions): Promise<string | undefined> {
  const options = { knowledgeBaseId, document, setProgress };
  if (formatterName === FormatterName.JSON || formatterName === FormatterName.GRAPH_JSON) {
    const stripText = formatterName === FormatterName.GRAPH_JSON;
    return (await import("../backup/write_backup.ts")).writeJsonBackup({ ...options, stripText });
  }
  if (formatterName === FormatterName.ANKI)
    return (await import("../anki/export_package.ts")).exportAnkiPackage(options);
  const formatters = await import("./tree_formatters.ts");
  const formatter =
    formatterName === FormatterName.DOCX
      ? (await import("./docx_formatter.ts")).docxFormatter
      : {
          TEXT: formatters.textFormatter,
          MARKDOWN: formatters.markdownFormatter,
          HTML: formatters.htmlFormatter,
          OPML: formatters.opmlFormatter,
        }[formatterName];
  return (await import("./export_documents.ts")).exportDocuments(formatter, options);
}
