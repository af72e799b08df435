import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";

const { List, MultiLineCard, MultipleChoice } = BuiltInPowerupCode;
const { APPLIED_POWERUPS, MULTIPLE_CHOICE_CORRECT_ANSWER } = ZibFieldKeys;

/** Makes the line ask for the lines below it, and opens the first of them for writing. */
export async function insertMultiLineCard(
  outline: HierarchyEditorTreeController,
  zib: ZibObject,
  portalId: string,
  { isListItem = false } = {},
): Promise<void> {
  await outline.writes.add("insertMultiLineCard", async () => {
    const powerups = isListItem ? [MultiLineCard, List] : [MultiLineCard];
    const answer = await createChildZib(zib, { [APPLIED_POWERUPS]: applied(powerups) }, 0);
    await showAnswer(outline, zib, answer, portalId);
  });
}

/** Makes the line a question with one right and one wrong answer below it. */
export async function insertMultiChoiceCard(
  outline: HierarchyEditorTreeController,
  zib: ZibObject,
  portalId: string,
): Promise<void> {
  await outline.writes.add("insertMultiChoiceCard", async () => {
    await zib.addPowerupByCode(MultipleChoice);
    const powerups = { [APPLIED_POWERUPS]: applied([MultiLineCard]) };
    const right = await createChildZib(zib, { ...powerups, [MULTIPLE_CHOICE_CORRECT_ANSWER]: true });
    await createChildZib(zib, { ...powerups, [MULTIPLE_CHOICE_CORRECT_ANSWER]: false });
    await showAnswer(outline, zib, right, portalId);
  });
}

/** A question without a text comes first: the caret stays there. */
async function showAnswer(
  outline: HierarchyEditorTreeController,
  zib: ZibObject,
  answer: ZibObject,
  portalId: string,
): Promise<void> {
  await zib.portalContext(portalId).setIsCollapsed(false);
  if (!zib.isTextEmpty()) outline.focus.focusOnZib(portalId, answer._id);
}

function applied(codes: readonly string[]): Record<string, { v: boolean }> {
  return Object.fromEntries(codes.map((code) => [code, { v: true }]));
}
