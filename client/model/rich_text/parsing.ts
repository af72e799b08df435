import type { RichText } from "#client/records/rich_text.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_forms.ts";
import { richTextParser } from "../needs.ts";

/** Reads Markdown. References are looked up, and made, in the knowledge base. */
export async function asyncParseFromString(text: string, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE): Promise<RichText> {
  return (await richTextParser().load()).parseText(text, knowledgeBaseId);
}

/** Reads the texts of all blocks, line by line. */
export async function asyncParseFromHTML(html: string, options?: Record<string, unknown>): Promise<RichText> {
  const parser = await richTextParser().load();
  return asyncParseFromString(parser.textsOfHTML(html, options).join("\n"));
}
