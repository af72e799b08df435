import type { RichText } from "#client/records/rich_text.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { richTextParser } from "../needs.ts";

/** Reads Markdown. References are looked up, and made, in the knowledge base. */
export async function asyncParseFromString(
  text: string,
  knowledgeBaseId = currentKnowledgeBaseId(),
): Promise<RichText> {
  return (await richTextParser().load()).parseText(text, knowledgeBaseId);
}

/** Reads the texts of all blocks, line by line. */
export async function asyncParseFromHTML(html: string, options?: Record<string, unknown>): Promise<RichText> {
  const parser = await richTextParser().load();
  return asyncParseFromString(parser.textsOfHTML(html, options).join("\n"));
}
