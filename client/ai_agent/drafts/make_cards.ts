/*
 * Opens the flashcard dialog, for a text handed in or for a whole document. Both ways end in
 * `openDialog`, which passes the text on as a single section and settles where the cards go: into
 * the section of earlier cards if one was found, else under a new heading in the source.
 */
import type { CardSection } from "#client/ai/cards/card_run.ts";
import { openCardDialog } from "#client/ai/cards/open_card_dialog.tsx";
import { outlineTextOf } from "#client/ai/cards/outline_text.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { findSharedNote, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { agentWindow } from "../needs.ts";
import { wordsByPage } from "../tools/source_words.ts";

const { AIGeneratedFlashcardSection } = BuiltInPowerupCode;

/** They go into the document that is in use, else into today's page. */
export async function makeCardsOfText(title: string, text: string): Promise<void> {
  // Without an open document the id is an empty string. If no shared note is found, today's page
  // is the parent, and without that one no dialog opens.
  const [openId = ""] = agentWindow().openDocumentIds();
  const parent = (await findSharedNote(openId)) ?? (await getTodaysDocument());
  if (parent) openDialog({ title, text }, parent);
}

export async function makeCardsOfDocument(document: ZibObject): Promise<void> {
  const title = sharedName(document).trim() || translate("Untitled");
  // People see the text beside the cards, and an article has no pages.
  const words = (await wordsByPage(document)).replace(/^PAGE \d+:\s*$/gm, "").trim();
  // Stays empty when the document has words of its own, as only `outlineTextOf` is given the
  // array.
  const images: ImageElement[] = [];
  const text = words || (await outlineTextOf(await document.childrenZibAsync(), images));
  openDialog({ title, text, images }, document, await findAIFlashcardSection(document));
}

/** Cards that come later stand with those that were made before. */
async function findAIFlashcardSection(document: ZibObject): Promise<ZibObject | undefined> {
  // Looks at direct children only and takes the first match, so a section nested deeper is not
  // reused.
  return (await document.childrenZibAsync()).find((line) => line.hasPowerup(AIGeneratedFlashcardSection));
}

function openDialog(written: CardSection, source: ZibObject, section?: ZibObject): void {
  const { title } = written;
  const heading = translate("Flashcards: {{title}}", { title });
  const place = section ? { parent: section } : { parent: source, heading };
  openCardDialog({ title, sections: [written], place, source });
}
