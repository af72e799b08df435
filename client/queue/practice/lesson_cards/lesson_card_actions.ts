import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CardItem } from "../../queue_items.ts";
import { takeOutOfPractice } from "../card/card_actions.ts";
import type { QueueController } from "../controller/queue_controller.ts";

const { AI_JUDGE_TIER, DISABLE_FORWARD_CARD, FORGET, INTERACTIVE_LEARN_SAVED_CARD } = ZibFieldKeys;

/** What whoever writes lessons learns from. */
const NOT_USEFUL = "BAD_NOT_EXTREMELY_USEFUL";

/** The questions that a lesson has left on one slide, that of the item among them. Nothing for any other card. */
export function lessonQuestionsAround({ cluster, q }: CardItem): ZibObject[] {
  if (!cluster?.root[INTERACTIVE_LEARN_SAVED_CARD]?.cluster) return [];
  const asked = new Map(cluster.cards.map((card) => [card.q._id, card.q]));
  return [...asked.set(q._id, q).values()];
}

/** They are asked no more. The slide goes on with those that are left. */
export async function turnOffLessonQuestions(
  questions: readonly ZibObject[],
  item: CardItem,
  queue: QueueController,
): Promise<void> {
  const changed = questions.filter((zib) => !zib[DISABLE_FORWARD_CARD]);
  const ids = new Set(questions.map(({ _id }) => _id));
  const write = (isOff: boolean) =>
    writeGuarantee("turnOffLessonQuestions", () =>
      Promise.all(changed.map((zib) => zib.update({ [DISABLE_FORWARD_CARD]: isOff }))),
    );
  const count = changed.length;
  await takeOutOfPractice(item, queue, {
    message: count > 1 ? translate("Turned off {{count, number}} cards", { count }) : translate("Card turned off"),
    others: queue.allCardsInQueue().filter(({ cardId, q }) => cardId !== item.cardId && ids.has(q._id)),
    write: () => write(true),
    async undo() {
      await write(false);
      await Promise.all(changed.map((zib) => zib.ensureCardsExistForZib()));
      toast.info(
        count > 1 ? translate("Turned {{count, number}} cards back on", { count }) : translate("Re-enabled card"),
      );
    },
  });
}

/** A question that was never practised goes with it. One that was stays, since somebody has worked for it. */
export async function markLessonQuestionNotUseful(item: CardItem, queue: QueueController): Promise<void> {
  const { q } = item;
  if (q[AI_JUDGE_TIER]) return;
  const cards = await q.getCards({ includeDisabled: true, ignorePausing: true });
  if (cards.some(({ history }) => history.length > 0)) {
    await q.update({ [AI_JUDGE_TIER]: NOT_USEFUL });
    const run = () => void turnOffLessonQuestions([q], item, queue);
    toast.info(translate("Marked as not useful"), { action: { label: translate("Turn it off too"), run } });
    return;
  }
  await takeOutOfPractice(item, queue, {
    message: translate("Marked as not useful. It is no longer practiced."),
    write: () => q.update({ [AI_JUDGE_TIER]: NOT_USEFUL, [FORGET]: true }),
    undo: () => q.update({ [AI_JUDGE_TIER]: null, [FORGET]: false }),
  });
}
