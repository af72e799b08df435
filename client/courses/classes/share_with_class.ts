import { z } from "zod";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { confirmNoPrivateChildren } from "#client/editor/note_views/shared_notes.ts";
import { titleToPublish } from "#client/model/daily/title_to_publish.ts";
import { nameToPublish, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { textOfSource } from "../files/text_of_source.ts";
import { contentSharing } from "../needs.ts";
import { joinClassOnce } from "./class_folder.ts";
import {
  addArticleToClass,
  type ClassRecord,
  classesJoined,
  findClassItemByTitle,
  formatClassLabel,
  getClass,
  primeArticle,
  removeArticleFromClass,
  republishClassArticle,
  shareLearningOutlineToClass,
} from "./class_platform.ts";
import { rememberOwnSharedItem } from "./own_shared_items.ts";

const SAMPLE_WORDS = 1000;
const MOST_COURSES_ASKED = 8;
const verdict = z.object({ decision: z.enum(["allow", "reject"]) });

/** Asks, checks, shares, and tells how it went. */
export async function shareWithClass(zib: ZibObject, classId: string): Promise<SharedItem | undefined> {
  return afterChecks(zib, classId, { asOutline: zib.isLearningSourceFile() }, async (classRecord) => {
    const shared = await (zib.isLearningSourceFile() ? shareOutline : shareArticle)(zib, classRecord);
    toast.success(translate("Shared with {{className}}", { className: formatClassLabel(classRecord) }));
    return shared;
  });
}

/** Why a file of a course is nothing for its class. */
export async function reasonAgainstSharingFile(file: ZibObject, classId: string): Promise<Refusal | undefined> {
  const refusal = await checkBeforeSharing(file, await getClass(classId), { asOutline: true });
  return refusal === false ? { text: translate("Not shared") } : refusal;
}

/** The first of the courses that a file suits. Nothing when nobody could say. */
export async function findFittingCourse<Course extends { course: ZibObject }>(
  file: ZibObject,
  courses: readonly Course[],
): Promise<Course | undefined> {
  const text = await shareableText(file);
  if (!text) return undefined;
  for (const listed of courses.slice(0, MOST_COURSES_ASKED)) {
    if ((await judgeFit(file, text, sharedName(listed.course))) === "allow") return listed;
  }
  return undefined;
}

/** After the check above. The file itself stays with its owner. */
export async function shareFileWithClass(file: ZibObject, classId: string): Promise<void> {
  await shareOutline(file, await getClass(classId));
}

/** Of a file or of notes that have their plan: these stay with their owner. Answers why the class doesn't get it. */
export async function sharePlanWithClass(source: ZibObject, classId: string): Promise<string | undefined> {
  const refusal = await reasonAgainstSharingFile(source, classId);
  if (refusal) return refusal.text;
  await shareFileWithClass(source, classId);
  return undefined;
}

/** The class has an earlier version of the document. */
export async function updateInClass(zib: ZibObject, classId: string, articleId: string): Promise<boolean> {
  const isUpdated = await afterChecks(zib, classId, { sharedAs: articleId }, async ({ institutionId }) => {
    await contentSharing().publishArticle!(zib, institutionId);
    const sourceText = await shareableText(zib);
    await republishClassArticle(classId, articleId, sourceText);
    primeStudyContent(zib, articleId, sourceText);
    toast.success(translate("Updated the shared course version."));
    return true;
  });
  return isUpdated ?? false;
}

export const removeFromClass = async (classId: string, articleId: string): Promise<void> =>
  void (await removeArticleFromClass(classId, articleId));

/** Among the classes that the user attends. Fails where it may be in one that is out of reach. */
export async function findClassWith(itemId: string): Promise<string | undefined> {
  const failures: unknown[] = [];
  for (const classId of classesJoined.getNonReactive()) {
    try {
      const { lectures } = await getClass(classId);
      if (lectures.some(({ items }) => items?.some((item) => item.itemId === itemId))) return classId;
    } catch (error) {
      const isDeleted = error instanceof DomainError && error.statusCode === 404;
      if (!isDeleted) failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return undefined;
}

async function afterChecks<T>(
  zib: ZibObject,
  classId: string,
  form: SharedForm,
  share: (classRecord: ClassRecord) => Promise<T>,
): Promise<T | undefined> {
  try {
    const classRecord = await getClass(classId);
    const refusal = await checkBeforeSharing(zib, classRecord, form);
    if (refusal === undefined) return await share(classRecord);
    if (refusal) toast.error(refusal.text);
  } catch (error) {
    toast.error(messageOf(error) || translate("Failed to share to course."));
  }
  return undefined;
}

/** What was made of a note, and in which lecture of the class it stands. */
interface SharedItem {
  itemId: string;
  lectureId?: string;
  itemType: "article" | "shared_learning_outline";
}

export interface Refusal {
  text: string;
  /** It is about something else than the class. */
  isNoFit?: true;
}

interface SharedForm {
  /** The class gets what there is to learn in it, and not the text. */
  asOutline?: boolean;
  /** The article that the class has of it. */
  sharedAs?: string;
}

/** Why it can't be shared; false when the user thought better of it; nothing when it can. */
async function checkBeforeSharing(
  zib: ZibObject,
  classRecord: ClassRecord,
  { asOutline, sharedAs }: SharedForm,
): Promise<Refusal | false | undefined> {
  if (!Tracker.nonreactive(() => enableAIFeatures())) {
    return { text: translate("Sharing to a course needs AI features, which are turned off in your settings.") };
  }
  // The outline is written by AI, which gets nothing private.
  if (asOutline && isAnyPrivate([zib])) return { text: translate("This is private, and can’t be shared.") };
  if (!(await confirmNoPrivateChildren(zib))) return false;
  const reason = asOutline ? undefined : await contentSharing().reasonAgainstPublishing?.(zib);
  if (reason) return { text: reason };
  const className = formatClassLabel(classRecord);
  if (!(await fitsCourse(zib, className))) {
    return {
      text: translate("This content does not look like a fit for {{className}}.", { className }),
      isNoFit: true,
    };
  }
  // Its own earlier version bears the same title.
  if (asOutline || sharedAs) return undefined;
  const title = await titleToPublish(zib);
  try {
    if (!(await findClassItemByTitle(classRecord._id, title))) return undefined;
  } catch (error) {
    return { text: messageOf(error) || translate("Failed to share to course.") };
  }
  const text = 'This course already has shared content named "{{title}}". This share needs a different name.';
  return { text: translate(text, { title }) };
}

async function shareOutline(source: ZibObject, classRecord: ClassRecord): Promise<SharedItem> {
  await joinClassOnce(classRecord);
  const { learningOutlineOf, rememberShared } = contentSharing();
  const { _id, lectureId } = await shareLearningOutlineToClass(classRecord._id, await learningOutlineOf!(source));
  await rememberShared?.(source, classRecord._id);
  inBackground(rememberOwnSharedItem(_id, source._id));
  return { itemId: _id, lectureId: lectureId ?? undefined, itemType: "shared_learning_outline" };
}

async function shareArticle(zib: ZibObject, classRecord: ClassRecord): Promise<SharedItem> {
  await joinClassOnce(classRecord);
  const itemId = await contentSharing().publishArticle!(zib, classRecord.institutionId);
  const sourceText = await shareableText(zib);
  const lectureId = await addArticleToClass(classRecord._id, itemId, {
    documentCreatedAt: zib.createdAt ?? currentTimeMs(),
    sourceText,
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  });
  inBackground(rememberOwnSharedItem(itemId, zib._id));
  primeStudyContent(zib, itemId, sourceText);
  return { itemId, lectureId, itemType: "article" };
}

/** So that others find its summary, cards and questions ready. Nobody waits for it. */
function primeStudyContent(zib: ZibObject, articleId: string, sourceMarkdown: string | null): void {
  if (!Tracker.nonreactive(() => enableAIFeatures(AiFeature.LearnPDF))) return;
  primeArticle(articleId, { articleTitle: nameToPublish(zib), sourceMarkdown }).catch((error) =>
    console.error("[SharedStudyPrimer] Failed to start shared article study primer", articleId, error),
  );
}

/** Nobody is kept from sharing because AI is in trouble. */
async function fitsCourse(zib: ZibObject, courseName: string): Promise<boolean> {
  const text = await shareableText(zib);
  return !courseName || !text || (await judgeFit(zib, text, courseName)) !== "reject";
}

async function judgeFit(zib: ZibObject, text: string, courseName: string): Promise<"allow" | "reject" | undefined> {
  try {
    const { output } = await runAIPromptCallAsync({
      promptName: "check_is_content_fit_for_class",
      promptVersion: 1,
      args: { courseName, contentSample: text.split(/\s+/).slice(0, SAMPLE_WORDS).join(" ") },
      about: [zib],
      errorHandlers: silentAiErrors,
    });
    return verdict.safeParse(JSON.parse(output)).data?.decision;
  } catch (error) {
    console.error("Failed to validate content fit for class", error);
    return undefined;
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
