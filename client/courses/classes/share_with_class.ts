import { z } from "zod";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { enableAIFeatures } from "#client/settings/ai_features.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { textOfSource } from "../files/source_text.ts";
import { contentSharing } from "../needs.ts";
import { joinClassOnce } from "./class_folder.ts";
import {
  addArticleToClass,
  type ClassRecord,
  findClassItemByTitle,
  formatClassLabel,
  getClass,
  shareLearningOutlineToClass,
} from "./class_platform.ts";

const SAMPLE_WORDS = 1000;
const verdict = z.object({ decision: z.enum(["allow", "reject"]) });

/** Asks, checks, shares, and tells how it went. */
export async function shareWithClass(zib: ZibObject, classId: string): Promise<void> {
  try {
    const classRecord = await getClass(classId);
    const refusal = await checkBeforeSharing(zib, classRecord);
    if (refusal === false) return;
    if (refusal) return void toast.error(refusal);
    await shareLearnPdfDocumentWithClass(zib, classRecord);
    toast.success(translate("Shared with {{className}}", { className: formatClassLabel(classRecord) }));
  } catch (error) {
    toast.error(messageOf(error));
  }
}

/** Why it can't be shared, as a text; false when the user thought better of it; nothing when it can. */
async function checkBeforeSharing(zib: ZibObject, classRecord: ClassRecord): Promise<string | false | undefined> {
  if (!Tracker.nonreactive(() => enableAIFeatures())) {
    return translate("Sharing to a course needs AI features, which are turned off in your settings.");
  }
  if (!(await confirmNoPrivateChildren(zib))) return false;
  const isFile = zib.isLearningSourceFile();
  const reason = isFile ? undefined : await contentSharing().reasonAgainstPublishing?.(zib);
  if (reason) return reason;
  const className = formatClassLabel(classRecord);
  if (!(await fitsCourse(zib, className))) {
    return translate("This content does not look like a fit for {{className}}.", { className });
  }
  if (isFile) return undefined;
  const title = zib.getKeyAsString().trim() || translate("Untitled document");
  try {
    if (!(await findClassItemByTitle(classRecord._id, title))) return undefined;
  } catch (error) {
    return messageOf(error) || translate("Failed to share to course.");
  }
  return translate('This course already has shared content named "{{title}}". This share needs a different name.', {
    title,
  });
}

/** Answers what was made of it, and in which lecture of the class it stands. */
async function shareLearnPdfDocumentWithClass(zib: ZibObject, classRecord: ClassRecord) {
  await joinClassOnce(classRecord);
  const { learningOutlineOf, publishArticle } = contentSharing();
  if (zib.isLearningSourceFile()) {
    const { _id, lectureId } = await shareLearningOutlineToClass(classRecord._id, await learningOutlineOf!(zib));
    return { itemId: _id, lectureId: lectureId ?? undefined, itemType: "shared_learning_outline" as const };
  }
  const itemId = await publishArticle!(zib, classRecord.institutionId);
  const lectureId = await addArticleToClass(classRecord._id, itemId, {
    documentCreatedAt: zib.createdAt ?? currentTimeMs(),
    sourceText: await shareableText(zib),
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  });
  return { itemId, lectureId, itemType: "article" as const };
}

async function confirmNoPrivateChildren(zib: ZibObject): Promise<boolean> {
  const numOfPrivateZibs = await zib.getNumberOfPrivateChildrenAsync();
  return (
    numOfPrivateZibs === 0 ||
    confirmUser(
      translate(
        "You have {{numOfPrivateZibs, number}} private bullets on this document. Are you sure you want to share it?",
        { numOfPrivateZibs },
      ),
    )
  );
}

/** Nobody is kept from sharing because AI is in trouble. */
async function fitsCourse(zib: ZibObject, courseName: string): Promise<boolean> {
  const text = await shareableText(zib);
  if (!courseName || !text) return true;
  try {
    const { output } = await runAIPromptCallAsync({
      promptName: "check_is_content_fit_for_class",
      promptVersion: 1,
      args: { courseName, contentSample: text.split(/\s+/).slice(0, SAMPLE_WORDS).join(" ") },
      about: [zib],
      errorHandlers: silentAiErrors,
    });
    return verdict.safeParse(JSON.parse(output)).data?.decision !== "reject";
  } catch (error) {
    console.error("Failed to validate content fit for class", error);
    return true;
  }
}

async function shareableText(zib: ZibObject): Promise<string | null> {
  try {
    return (await textOfSource(zib)) || null;
  } catch (error) {
    console.error("[SharedArticleStudy] Failed to load source text for class share", zib._id, error);
    return null;
  }
}
