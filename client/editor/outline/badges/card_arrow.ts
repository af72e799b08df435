/*
 * Changes a card from its line: which way it asks, whether it stays a multi-line card and which
 * options of a multiple choice are right. showCardMenu offers the directions and leads on to ask
 * and removeCard, while switchOption answers a click on an option. Both entry points do nothing
 * when the outline is read-only or the note is not found, and the changes run through
 * outline.writes.
 */
import { clozesBackOn } from "#client/model/card_settings/clozes_back_on.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import type { PopupAnchor } from "#client/ui/popups/placement.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

const ARROW_GAP = 3;
const ARROW_WIDTH = 14;

type Direction = "front" | "back" | "both" | "none";

/** The arrow of a card says which way it asks. A click on it offers the others. */
export function showCardMenu(outline: HierarchyEditorTreeController, node: EditorTreeNode, anchor: PopupAnchor): void {
  const zib = findZib(outline, node.zibId);
  if (!zib || outline.readOnly) return;
  const direction = (label: string, value: Direction): MenuEntry => ({
    label,
    action: () => void outline.writes.add("setCardDirection", () => ask(zib, value)),
  });
  const entries = [
    direction(translate("→  Ask for the answer"), "front"),
    direction(translate("←  Ask for the question"), "back"),
    direction(translate("⇆  Ask both ways"), "both"),
    direction(translate("–  No card"), "none"),
  ];
  const remove = { label: translate("Remove card"), isDangerous: true, action: () => void removeCard(outline, zib) };
  showMenu(
    anchor,
    zib.anyChildHasPowerup(BuiltInPowerupCode.MultiLineCard) ? [...entries, "divider", remove] : entries,
  );
}

/** A line that practice has switched off comes back with its clozes. */
async function ask(zib: ZibObject, direction: Direction): Promise<void> {
  // Read before the direction is set, so it tells how the card stood until then. Choosing "none"
  // brings no clozes back.
  const isBack = direction !== "none" && zib[ZibFieldKeys.FORGET];
  await zib.setCardDirectionFromString(direction);
  if (isBack) await zib.update(clozesBackOn(zib));
}

/** Of a card with its answers below, the arrow is drawn behind the text. */
export function isOnArrowBehind(text: Element, { clientX, clientY }: MouseEvent): boolean {
  const range = document.createRange();
  range.selectNodeContents(text);
  // The last rectangle is where the text ends, even if it wraps over several lines. Without any
  // rectangle there is no arrow to hit.
  const end = [...range.getClientRects()].at(-1);
  if (!end || clientY < end.top || clientY > end.bottom) return false;
  // In right-to-left text the end is the left edge. Either way, a positive distance lies beyond
  // the text.
  const distance = text.matches(":dir(rtl)") ? end.left - clientX : clientX - end.right;
  // Both bounds are exclusive. For left-to-right text ending at 200, a click at 210 has distance
  // 10 and hits, while 203 (3) and 217 (3 + 14) miss.
  return distance > ARROW_GAP && distance < ARROW_GAP + ARROW_WIDTH;
}

/** Which options of a multiple-choice card are right. */
export async function switchOption(outline: HierarchyEditorTreeController, { zibId }: EditorTreeNode): Promise<void> {
  const zib = findZib(outline, zibId);
  if (!zib || outline.readOnly) return;
  const isRight = zib.getIsCorrectMultipleChoiceAnswerCardItem();
  const isDone = await outline.writes.add("setRightOption", () =>
    // None of the others becomes right by that.
    zib.setIsMultipleChoiceCorrectAnswerCardItem(!isRight, { skipDefaultCorrect: true }),
  );
  // Only a result of exactly false counts as a refusal.
  if (isDone === false) toast.info(translate("At least one answer has to be right."));
}

/** The answers below stay, as ordinary lines. */
async function removeCard({ writes }: HierarchyEditorTreeController, zib: ZibObject): Promise<void> {
  const isWanted = await confirmUser(translate("Remove this multi-line card?"), {
    hint: translate("Deleting this flashcard arrow will convert the answers below into normal bullets."),
    acceptButtonLabel: translate("Continue"),
  });
  if (!isWanted) return;
  await writes.add("removeMultiLineCard", async () => {
    // The answers are released one after another, then the multiple-choice mark is taken off the
    // card, all within one named write.
    for (const child of await zib.childrenZibAsync()) await child.setIsCardItem(false, { dontAllowMoveZib: true });
    if (zib.hasPowerup(BuiltInPowerupCode.MultipleChoice)) await zib.setIsMultiChoiceCard(false);
  });
}
