/*
 * Makes a document out of pasted text in three steps: a model is asked for a title, a document is
 * created with it and marked as a source, and the text is pasted in. The title may fail without
 * harm, since a fixed one takes its place. A failure while creating or pasting does reach the
 * caller.
 */
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { nameInReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { pasteInsertText } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

/** A document to learn from, called as a model would call it. */
export async function createMobileLearnDocumentFromPastedText__MAKES_AI_CALL__(text: string): Promise<ZibObject> {
  // Asked for before the write begins, so that the guaranteed write doesn't have to wait for a
  // model.
  const title = (await titleOfPastedText(text)) ?? translate("Pasted Text");
  const document = await writeGuarantee("createLearnDocumentFromPastedText", async () => {
    const created = await createDocument(currentKnowledgeBaseId(), {});
    await created.update({ [ZibFieldKeys.KEY]: [title] });
    await created.addPowerupByCode(BuiltInPowerupCode.AIGeneratedSource);
    return created;
  });
  // Needs the finished document, so it has to come after the write above. The document is returned
  // only when the text is in it.
  await pasteInsertText(text, document);
  return document;
}

async function titleOfPastedText(message: string): Promise<string | undefined> {
  // Read without tracking, so that a reactive computation around the call doesn't run again when
  // the setting changes. With the feature off no call is made, and the fixed title is used.
  if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF))) return undefined;
  try {
    const { output } = await runAIPromptCallAsync({
      promptName: "ai_chat_summarize_title",
      promptVersion: 1,
      args: { message, languageSpec: getLanguageSpecForConfiguredUserDataStoreLanguage() },
      // It stands in no note yet.
      about: "no note",
      errorHandlers: silentAiErrors,
    });
    // An empty name has to become undefined, because the `??` of the caller would let an empty
    // string through as the title.
    return nameInReply(output) || undefined;
  } catch (error) {
    // A missing title is no reason to lose the text, so the error is logged and goes no further.
    console.error("Failed to generate a title for pasted text", error);
    return undefined;
  }
}
