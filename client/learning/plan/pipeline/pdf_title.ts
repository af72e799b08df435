/*
 * Replaces the file name of an uploaded PDF with a title that a model finds in the beginning of
 * its text. A state on the PDF guards this: a name edited by a person or already computed ends it
 * at once. As the call takes time, name and state are checked again inside the write, and only
 * then are the new title and state stored.
 */
import { nameInReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { canAdvanceTitleGenerationState } from "#client/model/files/uploaded_pdf.ts";
import { type LineText, openLines } from "#client/model/lines/needs.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { runLearningPrompt } from "./learning_prompt.ts";

const { UploadedFile } = BuiltInPowerupCode;
const { HasAIComputedTitle, Name, Title } = PowerupSlotCodes.UploadedFile;
const { TITLE_GENERATION_STATE } = ZibFieldKeys;
const SENTENCES_SENT = 50;
const MOST_SIGNS_SENT = 40_000;

/** Gives a PDF the title that its text has, if its name is still that of the file. A failure leaves it as it is. */
export async function generateLearnPdfTitle(pdf: ZibObject, sourceText: string): Promise<string | undefined> {
  const isOn = Tracker.nonreactive(() => enableAIFeatures(AiFeature.TitlePDF));
  if (!isOn || !pdf.hasPowerup(UploadedFile)) return undefined;
  const state = pdf[TITLE_GENERATION_STATE];
  if (state === "UserEdited" || state === "AIComputed") return undefined;
  // The state is moved on before the model is asked. If the call fails it stays here, and a later
  // call can try again.
  if (state !== "MetadataAdded")
    await pdf.update({ [TITLE_GENERATION_STATE]: "MetadataAdded" }, { dontAddToUndoRedo: true });
  if (!canAdvanceTitleGenerationState(pdf, "AIComputed")) return undefined;
  // Kept to notice after the call whether the name has changed meanwhile.
  const nameBefore = pdf.getKeyAsString();
  // Lines such as "PAGE 3:" only mark pages and would use up room. The cut after 50 sentences does
  // little for a text without full stops, so the number of signs is limited as well.
  const beginning = sourceText
    .replace(/^PAGE \d+:\s*$/gm, "")
    .split(/(?<=[.!?])\s+/)
    .slice(0, SENTENCES_SENT);
  let title = "";
  try {
    const { output } = await runLearningPrompt(pdf, {
      promptName: "generate_pdf_title",
      promptVersion: 1,
      args: {
        file_name: pdf.getPowerupProperty(UploadedFile, Name) ?? sharedName(pdf),
        metadata_name: pdf.getPowerupProperty(UploadedFile, Title) ?? "",
        source_beginning: beginning.join("\n").trim().slice(0, MOST_SIGNS_SENT),
      },
    });
    title = nameInReply(output);
  } catch {
    return undefined;
  }
  // Check and changes stand in one write, and undo is paused for it.
  return writeGuarantee("setPDFTitle", { pauseUndoRedo: true }, async () => {
    // Whoever has named it meanwhile has meant it, and so has who is typing a name.
    const isUntouched = pdf.getKeyAsString() === nameBefore && canAdvanceTitleGenerationState(pdf, "AIComputed");
    // A reply without a usable name ends here too, with the state unchanged, so it does not count
    // as computed.
    if (!title || !isUntouched) return undefined;
    // Compared as plain text, so formatting makes no difference. An open line whose text differs
    // from the stored name is left alone.
    const isNameBefore = ({ key }: LineText) => richTextToString(key) === richTextToString(pdf.key);
    await openLines().rewrite(pdf, (text) => (isNameBefore(text) ? { ...text, key: [title] } : text));
    await pdf.update({ [TITLE_GENERATION_STATE]: "AIComputed" }, { dontAddToUndoRedo: true });
    await pdf.setPowerupProperty(UploadedFile, HasAIComputedTitle, ["true"]);
    return title;
  });
}
