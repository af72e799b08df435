/*
 * Recognises cards that come from a shared article and sends two things to the server about them:
 * a log entry for an answer, and a problem described by the user. Both paths start from
 * `curriculumCardOf`, which reads the article version and the original note's id from the fields
 * of the user's copy. The log is sent in the background, while a report is awaited and ends in a
 * toast.
 */
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { toStringAsync } from "#client/model/rich_text/plain_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { callServerApi, isHttpOrDomainError } from "#client/storage/backend/backend_request.ts";
import { ARTICLE_KNOWLEDGE_BASE_PREFIX } from "#client/storage/ids/knowledge_base_forms.ts";
import { isUserKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import type { CardItem } from "../../queue_items.ts";
import { askedFaceOf } from "./asked_face.ts";
import { answerOfFace, plainLine } from "./card_text.ts";
import type { CardAnswer } from "./spaced_repetition_base.ts";

/*
 * People have cards in their notes that were written for everybody. Who writes these learns how they are answered, and what is
 * wrong with them.
 */

interface CurriculumCard {
  articleVersionId: string;
  zibId: string;
  lessonId?: string;
}

/** Nothing for cards of one's own, and where nobody would hear of it. */
export function curriculumCardOf(zib: ZibObject): CurriculumCard | undefined {
  // The source field holds a prefix followed by the article version id. Cutting off the prefix
  // gives the id, and a source that is nothing but the prefix counts as no curriculum card. The
  // note must also lie in a user's knowledge base.
  const { [ZibFieldKeys.SRC_ZIB_C]: source, [ZibFieldKeys.SRC_ZIB_ID]: zibId } = zib;
  if (!backendBaseUrl || !zibId || !source?.startsWith(ARTICLE_KNOWLEDGE_BASE_PREFIX)) return undefined;
  const articleVersionId = source.slice(ARTICLE_KNOWLEDGE_BASE_PREFIX.length);
  if (!articleVersionId || !isUserKnowledgeBase(zib.owner)) return undefined;
  return { articleVersionId, zibId, lessonId: zib.lesson_source_info?.lessonId };
}

/** To be called before the answer is written. Nobody waits for it, and nobody is told when it fails. */
export function tellAuthorsOfAnswer(
  { card, cardType, q }: CardItem,
  { responseTime, revealTime = 0, score }: CardAnswer & { responseTime?: number; revealTime?: number },
): void {
  // The ids sent are those of the source note, not of the user's copy.
  const known = curriculumCardOf(q);
  if (!known) return;
  const { articleVersionId, lessonId, zibId } = known;
  // `interactionIndex` is the number of answers before this one: with two in the history it is 2.
  // Once the new answer was in the history, the index would be one too high.
  const log = {
    ...{ articleVersionId, zibId, cardType, cardIdentifier: `${zibId}-${cardType}`, videoId: lessonId },
    ...{ score, revealTime, responseTime, interactionIndex: card.history.length, timestamp: currentTimeMs() },
  };
  // Failures of the request itself are dropped silently; anything else is unexpected and goes to
  // the error reporter.
  callServerApi("/cards_stats/log", { method: "POST", data: { log } }).catch((error) => {
    if (!isHttpOrDomainError(error)) captureException(error);
  });
}

/** Answers whether it has arrived. */
export async function reportCurriculumCard(item: CardItem, description: string): Promise<boolean> {
  // Call it only for items for which `curriculumCardOf` gives a result; for others the
  // destructuring below throws.
  const { q } = item;
  const { articleVersionId, lessonId } = curriculumCardOf(q)!;
  // References in the text are looked up in the knowledge base of the user's note.
  const toText = (text: Parameters<typeof toStringAsync>[0]) => toStringAsync(text, { knowledgeBaseId: q.owner });
  const answer = await toText(answerOfFace(askedFaceOf(item)));
  const data = { description, question: await toText(plainLine(q.key)), answer, lessonId, articleVersionId };
  try {
    await callServerApi("/mcat/report_mcat_issue", { method: "POST", data });
    toast.success(translate("Thank you!"));
    return true;
  } catch (error) {
    toast.error(translate("Could not report the issue: {{error}}", { error: messageOf(error) }));
    return false;
  }
}
