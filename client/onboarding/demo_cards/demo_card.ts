import { newClozeId } from "#client/editor/line/editor_commands.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import {
  type DrawingElement,
  type ImageElement,
  type RichText,
  RichTextElementKind,
  RichTextMark,
} from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { leafOcclusionImage } from "./demo_pictures.ts";

type DemoCardKind = "concept" | "descriptor" | "multiline" | "list" | "choice" | "cluster" | "plain";

/** A line of a demonstration, with the lines below it. */
export interface DemoCardSpec {
  /** What stands in [[double brackets]], here and in the back, becomes a cloze. */
  front: string;
  back?: string;
  /** Stands below the front, in the same line. Its covers are cards. */
  picture?: ImageElement | DrawingElement;
  kind?: DemoCardKind;
  /** Where the line is of another type than its kind says. */
  zibType?: "concept" | "descriptor";
  hideOtherClozes?: boolean;
  direction?: "forward" | "backward" | "both" | "none";
  hideAncestors?: boolean;
  /** Shown with the card of the parent, but not asked for. */
  detail?: boolean;
  collapsed?: boolean;
  /** The leaf beside the text. */
  rightImage?: "plain" | "occlusion";
  children?: readonly DemoCardSpec[];
  /** Below a card with several answers: false for a line that is none of them. */
  cardItem?: boolean;
  /** Of an option to choose. */
  correct?: boolean;
}

const { CONCEPT, DEFAULT_TYPE, DESCRIPTOR } = ZibType;
const { CardCluster, HideQueueAncestors, Image } = BuiltInPowerupCode;
const { HIDE_ALL_TEST_ONE, KEY, TYPE, VALUE } = ZibFieldKeys;
const typesByKind = new Map<string | undefined, ZibType>([
  ["concept", CONCEPT],
  ["descriptor", DESCRIPTOR],
]);
const kindsWithAnswersBelow: ReadonlySet<string | undefined> = new Set(["multiline", "list", "choice"]);

/** Writes real lines. The user undoes them in one step. */
export function createDemoCard(parent: ZibObject, spec: DemoCardSpec, position: number): Promise<ZibObject> {
  return writeGuarantee("createDemoCard", async () => {
    const { back, front, kind, rightImage } = spec;
    const hasAnswersBelow = kindsWithAnswersBelow.has(kind);
    const fields = {
      [KEY]: [...toRichText(front), ...(spec.picture ? ["\n", spec.picture] : [])],
      ...(back !== undefined && { [VALUE]: toRichText(back) }),
      [TYPE]: typesByKind.get(spec.zibType ?? kind) ?? DEFAULT_TYPE,
      ...(spec.hideOtherClozes !== undefined && { [HIDE_ALL_TEST_ONE]: spec.hideOtherClozes }),
    };
    const zib = await createChildZib(parent, fields, position);
    const usualDirection = back !== undefined || hasAnswersBelow ? "forward" : "none";
    await zib.setPracticeDirection(spec.direction ?? usualDirection);
    if (kind === "cluster") await zib.addPowerupByCode(CardCluster);
    if (spec.hideAncestors) await zib.addPowerupByCode(HideQueueAncestors);
    if (spec.detail) await zib.setIsExtraCardDetail(true);
    if (rightImage) {
      const image = leafOcclusionImage(rightImage === "occlusion" ? "all" : undefined);
      await zib.setPowerupProperty(Image, PowerupSlotCodes.Image.Image, [image]);
    }
    const answers: { zib: ZibObject; isCorrect: boolean }[] = [];
    for (const [i, child] of (spec.children ?? []).entries()) {
      const line = await createDemoCard(zib, child, i);
      if (!hasAnswersBelow || child.detail || child.cardItem === false) continue;
      await line.setIsCardItem(true, { dontAllowMoveZib: true });
      if (kind === "list") await line.setIsListItem(true);
      if (kind === "choice") await line.setIsMultipleChoiceCardItem(true);
      answers.push({ zib: line, isCorrect: !!child.correct });
    }
    if (kind === "choice") await markCorrectAnswers(answers);
    if (spec.collapsed) await zib.portalContext(parent._id).setIsCollapsed(true);
    return zib;
  });
}

function toRichText(text: string): RichText {
  const parts = text.split(/\[\[(.+?)\]\]/);
  const cloze = (word: string) => ({ i: RichTextElementKind.TEXT, text: word, [RichTextMark.CLOZE]: newClozeId() });
  return parts.map((part, i) => (i % 2 === 0 ? part : cloze(part))).filter((part) => part !== "");
}

/** The right ones first: a question always has one, so none becomes wrong before another is right. */
async function markCorrectAnswers(answers: readonly { zib: ZibObject; isCorrect: boolean }[]): Promise<void> {
  for (const { isCorrect, zib } of answers.toSorted((a, b) => Number(b.isCorrect) - Number(a.isCorrect))) {
    await zib.setIsMultipleChoiceCorrectAnswerCardItem(isCorrect, { skipDefaultCorrect: true });
  }
}
