import { hasAnswer } from "#client/model/card_settings/card_items.ts";
import { trim } from "#client/model/rich_text/tidying.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { linearEditorTextToRichText } from "../../line/items/conversion.ts";
import { sliceItems } from "../../line/items/points.ts";
import { lineTextOf } from "../../line/line_text.ts";
import type { LineText } from "../../line/needs.ts";
import type { HierarchyEditorTreeController as Outline } from "../controller.ts";
import type { Place } from "../notes/notes_port.ts";
import { findZib } from "../notes/zib_notes.ts";
import { EditorNodeType, type EditorTreeNode, placeBelow, placeOf } from "../tree/editor_tree_node.ts";

/** A first line below this one. With `split` it takes over what stands behind the caret. */
export async function addChild(outline: Outline, node: EditorTreeNode, { split }: { split: boolean }): Promise<void> {
  const { edits, focus, texts } = outline;
  await whenOpen(outline, node, () => {
    texts.endTyping();
    const caret = split ? focus.caretLine : undefined;
    const items = caret ? sliceItems(caret.items, caret.end, Number.POSITIVE_INFINITY) : [];
    if (items.length > 0) texts.edit(node.zibId, linearEditorTextToRichText(sliceItems(caret!.items, 0, caret!.start)));
    const text = lineTextOf(linearEditorTextToRichText(items));
    const alongWith = texts.writeOfNow(node.zibId);
    focus.focusOn(edits.insertZib(node, 0, "addChild", { text, alongWith, cutFrom: node }), 0);
  });
}

/** A place for the first answer of a card. The question comes first while there is none. */
export async function insertMultiLineCard(outline: Outline, node: EditorTreeNode, isListItem: boolean): Promise<void> {
  await insertCardItems(outline, node, "insertMultiLineCard", 1, (answer) => answer.setIsListItem(isListItem));
}

/** Two options behind the answers there. Right is what the card had as its answers, else the first. */
export async function insertMultiChoiceCard(outline: Outline, node: EditorTreeNode): Promise<void> {
  const finish: ItemFinisher = async (option, index) => {
    const others = index === 0 ? await option.siblingZibAsync() : undefined;
    const answers = (others ?? []).filter((other) => other.getIsCardItem() && !other.isEmpty());
    const hadOptions = (await option.parentZibAsync())?.getIsMultiChoiceCard();
    for (const answer of hadOptions ? [] : answers)
      await answer.setIsMultipleChoiceCorrectAnswerCardItem(true, { skipDefaultCorrect: true });
    const isRight = index === 0 && answers.length === 0;
    return option.setIsMultipleChoiceCorrectAnswerCardItem(isRight, { skipDefaultCorrect: index === 0 });
  };
  const options = await insertCardItems(outline, node, "insertMultiChoiceCard", 2, finish, { areLast: true });
  // They are numbered now because of what their parent is.
  outline.display?.redraw(options, true);
}

/** In place of an empty line, else below this one. The user goes on below it. */
export function insertDivider(outline: Outline, node: EditorTreeNode): void {
  const { edits, focus } = outline;
  const divider = edits.isEmpty(node)
    ? node
    : showDraft(outline, node.parentNode!, node.nodePositionAmongstSiblings + 1);
  const place = placeOf(divider);
  const alongWith = async () => {
    if (divider !== node) await outline.notes.create(divider.zibId, place);
    await findZib(outline, divider.zibId)?.addPowerupByCode(BuiltInPowerupCode.Divider);
  };
  const index = divider.nodePositionAmongstSiblings + 1;
  focus.focusOn(edits.insertZib(divider.parentNode!, index, "insertDivider", { alongWith }), 0);
}

/** In place of an empty line, else below this one. The user goes on in the first column. */
export function insertColumns(outline: Outline, node: EditorTreeNode, count: number): Promise<void> {
  const { edits, focus, notes, sync, writes } = outline;
  const parent = node.parentNode!;
  const place = placeBelow(parent, node.nodePositionAmongstSiblings + 1);
  const { portalId } = place;
  const isReplaced = edits.makesWay(node);
  const create = async (where: Place, powerup?: string) => {
    const zibId = notes.draft({ key: [] });
    await notes.create(zibId, where);
    if (powerup) await findZib(outline, zibId)?.addPowerupByCode(powerup);
    return zibId;
  };
  return holdingKeys(async () => {
    const lines: string[] = [];
    await writes.addAtOnce("insertColumns", async () => {
      const container = await create(place, BuiltInPowerupCode.Columns);
      let afterId: string | undefined;
      for (let i = 0; i < count; i++) {
        afterId = await create({ portalId, parentId: container, afterId }, BuiltInPowerupCode.SingleColumn);
        lines.push(await create({ portalId, parentId: afterId }));
        await findZib(outline, lines[i])?.setIndividualNoBullet(true);
      }
      if (isReplaced) await edits.removeReplaced(node);
    });
    sync.recheckNow([parent]);
    if (lines[0]) focus.focusOnZib(portalId, lines[0], 0);
  });
}

/** Says what else the item is. */
type ItemFinisher = (item: ZibObject, index: number) => Promise<unknown>;

/**
 * New answers below the line, as one step. What stood behind its arrow becomes the first of them: a card asks either for that
 * or for the lines below.
 */
async function insertCardItems(
  outline: Outline,
  node: EditorTreeNode,
  name: string,
  count: number,
  finish: ItemFinisher,
  { areLast = false } = {},
): Promise<EditorTreeNode[]> {
  const { focus, notes, texts, writes } = outline;
  let items: EditorTreeNode[] = [];
  await whenOpen(outline, node, () => {
    texts.endTyping();
    const { key, value = [] } = texts.textOf(node.zibId);
    const former = hasAnswer(value)
      ? [showDraft(outline, node, 0, { text: { key: trim(value) }, isCardItem: true })]
      : [];
    if (former.length > 0) texts.edit(node.zibId, key);
    const writeText = texts.writeOfNow(node.zibId);
    const isAnswer = ({ zibId, portalId }: EditorTreeNode) => notes.look(zibId, portalId).isCardItem === true;
    const first = areLast ? node.childrenNodes.findLastIndex(isAnswer) + 1 : former.length;
    const added = Array.from({ length: count }, (_, i) => showDraft(outline, node, first + i, { isCardItem: true }));
    items = [...former, ...added];
    const places = items.map(placeOf);
    void writes.add(name, async () => {
      for (const [i, { zibId }] of items.entries()) await notes.create(zibId, places[i]);
      await writeText();
      for (const { zibId } of former) await notes.moveCards(node.zibId, zibId);
      for (const [i, { zibId }] of items.entries()) await finish(findZib(outline, zibId)!, i);
    });
    if (!texts.isEmpty(node.zibId)) focus.focusOn(added[0], 0);
  });
  await writes.whenIdle();
  return items;
}

/** An empty line on screen, which the caller creates. */
function showDraft(
  { notes, tree }: Outline,
  parent: EditorTreeNode,
  index: number,
  { text = { key: [] }, isCardItem }: { text?: LineText; isCardItem?: boolean } = {},
) {
  const node = tree.makeNode(notes.draft(text, { isCardItem }), EditorNodeType.ZIB, parent);
  tree.insert([node], parent, index);
  return node;
}

/** Acts within the key event, unless the line has to open first. Both are one step for undo. */
export async function whenOpen(
  { moves, notes, writes }: Outline,
  node: EditorTreeNode,
  act: () => void,
): Promise<void> {
  if (!notes.isClosed(node.zibId, node.portalId)) return act();
  const openAndAct = async () => {
    await moves.toggleCollapse([node], false, "expand");
    act();
    await writes.whenIdle();
  };
  await holdingKeys(() => writeGuarantee("openForNewLine", openAndAct));
}
