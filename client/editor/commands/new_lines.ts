import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { linearEditorTextToRichText } from "../line/conversion.ts";
import { lineTextOf } from "../line/line_text.ts";
import { sliceItems } from "../line/points.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import { type EditorTreeNode, placeBelow } from "../outline/editor_tree_node.ts";
import type { Place } from "../outline/notes_port.ts";
import { type CommandLookup, findZib } from "./command_lookup.ts";

/** A line below this one, which takes over what stands behind the caret. */
export async function addChild(
  { outline, nodes: [node] }: CommandLookup,
  { split }: { split: boolean },
): Promise<void> {
  const { edits, focus, texts } = outline!;
  await showChildren(outline!, node);
  const caret = split ? focus.caretLine : undefined;
  const items = caret ? sliceItems(caret.items, caret.end, Number.POSITIVE_INFINITY) : [];
  if (items.length > 0) texts.edit(node.zibId, linearEditorTextToRichText(sliceItems(caret!.items, 0, caret!.start)));
  const created = edits.insertLine(node, 0, "addChild", {
    text: lineTextOf(linearEditorTextToRichText(items)),
    alongWith: () => texts.flush(node.zibId),
  });
  focus.focusOn(created, 0);
}

/** A place for the first answer of a card. The question comes first while there is none. */
export async function addAnswer(lookup: CommandLookup, { isNumbered }: { isNumbered: boolean }): Promise<void> {
  const [answer] = await addCardItems(lookup, 1);
  if (isNumbered) await inSameStep(lookup.outline!, async () => findZib(answer.zibId)?.setIsListItem(true));
}

/** Two options, of which the first is right. */
export async function addOptions(lookup: CommandLookup): Promise<void> {
  const options = await addCardItems(lookup, 2);
  await inSameStep(lookup.outline!, async () => {
    await findZib(lookup.nodes[0].zibId)?.setIsMultiChoiceCard(true);
    for (const [i, option] of options.entries()) {
      await findZib(option.zibId)?.setIsMultipleChoiceCorrectAnswerCardItem(i === 0);
    }
  });
  // They are numbered now because of what their parent is.
  lookup.outline!.display?.redraw(options);
}

/** In place of an empty line, else below this one. The user goes on below it. */
export async function addDivider({ outline, nodes: [node] }: CommandLookup): Promise<void> {
  const { edits, focus } = outline!;
  const lineAfter = (line: EditorTreeNode) =>
    edits.insertLine(line.parentNode!, line.nodePositionAmongstSiblings + 1, "insertDivider");
  const divider = edits.isEmpty(node) ? node : lineAfter(node);
  focus.focusOn(lineAfter(divider), 0);
  await inSameStep(outline!, async () => findZib(divider.zibId)?.addPowerupByCode(BuiltInPowerupCode.Divider));
}

/** In place of an empty line, else below this one. The user goes on in the first column. */
export async function addColumns({ outline, nodes: [node] }: CommandLookup, count: number): Promise<void> {
  const { edits, focus, notes, sync, writes } = outline!;
  const place = placeBelow(node.parentNode!, node.nodePositionAmongstSiblings + 1);
  const isReplaced = edits.isEmpty(node);
  const create = async (where: Place, powerup?: string) => {
    const zibId = notes.draft({ key: [] });
    await notes.create(zibId, where);
    if (powerup) await findZib(zibId)?.addPowerupByCode(powerup);
    return zibId;
  };
  const { portalId } = place;
  const lines: string[] = [];
  await writes.add("insertColumns", async () => {
    const container = await create(place, BuiltInPowerupCode.Columns);
    let afterId: string | undefined;
    for (let i = 0; i < count; i++) {
      afterId = await create({ portalId, parentId: container, afterId }, BuiltInPowerupCode.SingleColumn);
      lines.push(await create({ portalId, parentId: afterId }));
      await findZib(lines[i])?.setIndividualNoBullet(true);
    }
    if (isReplaced) await notes.remove([node.zibId], node.portalId);
  });
  sync.recheckNow([node.parentNode!]);
  if (lines[0]) focus.focusOnZib(portalId, lines[0], 0);
}

async function addCardItems({ outline, nodes: [node] }: CommandLookup, count: number): Promise<EditorTreeNode[]> {
  const { edits, focus, texts } = outline!;
  await showChildren(outline!, node);
  const items = Array.from({ length: count }, (_, i) =>
    edits.insertLine(node, i, "insertCardItem", { isCardItem: true }),
  );
  if (!texts.isEmpty(node.zibId)) focus.focusOn(items[0], 0);
  return items;
}

async function showChildren({ moves, notes }: HierarchyEditorTreeController, node: EditorTreeNode): Promise<void> {
  const { hasChildren, isCollapsed } = notes.look(node.zibId, node.portalId);
  if (hasChildren && isCollapsed) await moves.toggleCollapse(node, false, "expand");
}

/** What is set on new lines belongs to the step that makes them. Call it in the same turn. */
function inSameStep({ writes }: HierarchyEditorTreeController, body: () => Promise<unknown>): Promise<void> {
  return writeGuarantee("finishNewLines", async () => {
    await writes.whenIdle();
    await body();
  });
}
