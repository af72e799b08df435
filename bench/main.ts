import { generateKnowledgeBase } from "./generate/knowledge_base.ts";

export async function main([command, ...words]: string[]): Promise<number> {
  if (command === "generate") {
    const started = Date.now();
    console.log(await generateKnowledgeBase(words[1]!, Number(words[0])), Date.now() - started);
    return 0;
  }
  return 0;
}
