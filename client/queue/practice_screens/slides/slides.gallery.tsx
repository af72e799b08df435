import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import type { GalleryPage } from "#client/ui/gallery/gallery_page.ts";
import type { Practice } from "../../practice/practice.ts";
import type { SlideItem } from "../../queue_items.ts";
import { GoalReachedScreen } from "./end_screens.tsx";
import { Slide } from "./slide_of_item.tsx";

const run = () => {};

/**
 * Just the count of today varies. Against a first target of 20 and stretch targets of 50 and 125,
 * a count of 20 meets the first exactly, and 60 lies past 50 but short of 125.
 */
function practiceWith(studiedToday: number): Practice {
  const practice = {
    props: { knowledgeBaseId: "gallery" },
    queue: {
      leaveSlide: run,
      numRemaining: new ReactiveVar(6, Object.is, "gallery"),
      queueLoader: { loadedCount: 1 },
    },
    goal: { firstGoalTarget: 20, isFirstGoalDone: true, stretchTargets: [50, 125], studiedToday, totalDue: 6 },
    handleExitQueue: run,
  };
  // The cast turns off the compiler's check, so a screen that starts to read another member of the
  // practice gets undefined here when it renders, without a type error.
  return practice as unknown as Practice;
}

/**
 * The number of cards serves as the cluster's id too, so topics of one list need different counts,
 * as 12 and 4 are.
 */
const topic = (key: string, numCards: number) => {
  const zib = { getKeyAsStringAsyncReactive: () => key } as unknown as ZibObject;
  return { clusterId: numCards, numCards, zib };
};

const slides: [name: string, item: SlideItem][] = [
  ["Waiting", { QueueType: "Loading", id: 1, message: "Saving your review", loadCards: async () => {} }],
  ["Could not load", { QueueType: "Loading", id: 2, message: "", loadCards: async () => {}, hasFailed: true }],
  ["Only buried cards are left", { QueueType: "PracticeBuried", numCards: 3 }],
  ["Only private cards are left", { QueueType: "PrivateCards", numCards: 1 }],
  ["Without a connection", { QueueType: "OfflineCards", numCards: 2 }],
  ["The exam's cards are done", { QueueType: "EndExamPractice" }],
  ["What is being studied is done", { QueueType: "TransitionOutOfActive" }],
  ["Choice of a topic", { QueueType: "SelectTopic", topics: [topic("Heart", 12), topic("Lungs and breathing", 4)] }],
  ["Choice of the grading buttons", { QueueType: "GradingButtonsChoice" }],
  ["Without an account", { QueueType: "SignUpToSaveProgress" }],
];

export default {
  title: "Practice",
  samples: [
    { name: "Today's goal", show: () => <GoalReachedScreen practice={practiceWith(20)} /> },
    { name: "Far beyond it", show: () => <GoalReachedScreen practice={practiceWith(60)} /> },
    ...slides.map(([name, item]) => ({ name, show: () => <Slide item={item} practice={practiceWith(20)} /> })),
  ],
} satisfies GalleryPage;
