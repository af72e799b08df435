import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { router } from "./page_router.ts";
import type { RouteParams } from "./route_table.ts";

const { AIPracticeExam, Class, Exam, SavedStudyDeck } = BuiltInPowerupCode;

interface Override {
  /** It is `disabled` while its feature is off. */
  route: string;
  appliesTo(zib: ZibObject): boolean;
  paramsFor(zib: ZibObject): RouteParams;
  queryFor?(zib: ZibObject): RouteParams;
}

const latestExamOf = (zib: ZibObject) =>
  zib.getPowerupProperty(AIPracticeExam, PowerupSlotCodes.AIPracticeExam.LatestPracticeExamId);

/** Notes that have a page of their own in place of their outline. */
const overrides: readonly Override[] = [
  {
    route: "Next.course",
    appliesTo: (zib) => zib.isFolder() && zib.hasPowerup(Class),
    paramsFor: ({ _id }) => ({ zibId: _id }),
  },
  {
    route: "LearningExamPage",
    appliesTo: (zib) => zib.hasPowerup(Exam) || zib.isExamCollectionOfDocuments(),
    paramsFor: ({ _id }) => ({ examId: _id }),
  },
  {
    route: "Next.quiz",
    appliesTo: (zib) => zib.hasPowerup(AIPracticeExam) && !!latestExamOf(zib),
    paramsFor: (zib) => ({ examId: latestExamOf(zib)! }),
    queryFor: ({ _id }) => ({ learnPdfZibId: _id, session: "1" }),
  },
  {
    route: "StudyDeck",
    appliesTo: (zib) => zib.hasPowerup(SavedStudyDeck),
    paramsFor: (zib) => ({
      studyDeckId: zib.getPowerupProperty(SavedStudyDeck, PowerupSlotCodes.SavedStudyDeck.StudyDeckId) ?? "",
    }),
  },
];

function findZibOverride(zib: ZibObject): Override | undefined {
  return overrides.find(({ route, appliesTo }) => router.has(route) && appliesTo(zib));
}

/** For a link to it, or another tab. Nothing for notes without a page of their own. */
export function pathOfOwnPage(zib: ZibObject): string | undefined {
  const override = findZibOverride(zib);
  return override && router.pathFor(override.route, override.paramsFor(zib), override.queryFor?.(zib));
}

/** False when the caller has to open the note itself. */
export function tryOpenZibOverride(zib: ZibObject): boolean {
  const override = findZibOverride(zib);
  if (override) router.go(override.route, override.paramsFor(zib), override.queryFor?.(zib));
  return override !== undefined;
}
