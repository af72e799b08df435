/*
 * Carries out what a click on a badge of a line asks for: menus for tags, powerups, duplicates and
 * portals, popups for references, template fields and hidden children, and a scroll to the
 * original line. Changes made from the tag and powerup menus run through outline.writes and look
 * the line's note up by id inside the write. The popups share one React root at module level, so
 * showing one replaces the other and close empties it.
 */
import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { powerupOnlyProgrammaticTagging } from "#client/model/powerups/registry.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { keyHintOf } from "../../keys/key_bindings.ts";
import { flushAllTextCaches } from "../../line/zib_text_cache.ts";
import { ZibReferencesList } from "../../note_views/zib_references_list.tsx";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { lightUp } from "../view/glow.ts";
import { showAllChildren, showDescendant, showParent } from "./hidden_children.ts";
import { HiddenChildrenPopup } from "./hidden_children_popup.tsx";
import { findBacklinks } from "./line_backlinks.ts";
import { openNewTemplate } from "./new_template.ts";
import { TemplateFields } from "./template_fields.tsx";

/** What refers to a note, the last edited first. */
export async function showReferences(
  outline: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  anchor: Element,
): Promise<void> {
  const zib = findZib(outline, zibId);
  if (!zib) return;
  const { lines, documents } = await findBacklinks(zib, outline.tree.rootId);
  // Sorts in place, latest first. A note without a time counts as 0 and lands at the end. The
  // documents keep the order in which they were found.
  lines.sort((a, b) => (b.lastDocUpdatedTime() ?? 0) - (a.lastDocUpdatedTime() ?? 0));
  // With the note's id as key, React mounts a fresh popup for another note instead of reusing the
  // state of the one before.
  show(
    <Popup key={zibId} anchor={anchor} onClose={close} placement="bottom-end" aria-label={translate("References")}>
      <ZibReferencesList searchZib={zib} lines={lines} documents={documents.map((each) => each.zib)} onChoose={close} />
    </Popup>,
  );
}

/** What can be done with the tag of a line. */
export async function showTag(
  outline: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  anchor: HTMLElement,
): Promise<void> {
  // The tag's id comes from the badge, while zibId is the note of the line that carries the tag.
  // Both are needed: templates belong to the tag, but are applied to the line.
  const tag = findZib(outline, anchor.dataset.tagId!);
  if (!tag) return;
  // A read-only outline gets no templates, so its menu holds just the two entries for opening the
  // tag.
  const templates = outline.readOnly ? [] : await tag.getAllTemplatesForTagAsync();
  const applied = (await findZib(outline, zibId)?.getAppliedTemplatesAsync()) ?? [];
  const remove = () =>
    outline.writes.add("removeTypeParent", async () => findZib(outline, zibId)?.removeTypeParent(tag));
  const entries = [
    { label: translate("Open “{{name}}”", { name: titleOrUntitled(tag) }), action: () => void tag.zoomIntoZib() },
    {
      label: translate("Open beside"),
      action: () => void tag.zoomIntoZib({ openInNewPane: true }),
    },
    ...templates.flatMap((template) => {
      const isApplied = applied.some(({ _id }) => _id === template._id);
      const name = template.getTemplateNameAsString().trim();
      const options = { contextRootZibId: outline.tree.rootId };
      // Serves both directions: an applied template is passed with false and so removed, any other
      // with true and so applied. The state is the one read before the menu opened.
      const set = () =>
        outline.writes.add("setTemplate", async () =>
          findZib(outline, zibId)?.setTemplate(template, !isApplied, options),
        );
      // What the user has changed or added stays.
      const update = () =>
        outline.writes.add("cloneTemplate", async () => findZib(outline, zibId)?.cloneTemplate(template));
      // flatMap flattens the pair. With three templates of which one is applied, this gives 2 + 1
      // + 1 = 4 entries.
      return isApplied
        ? [
            { label: translate("Update to template “{{name}}”", { name }), action: () => void update() },
            { label: translate("Remove template “{{name}}”", { name }), action: () => void set() },
          ]
        : { label: translate("Apply template “{{name}}”", { name }), action: () => void set() };
    }),
  ];
  const edits = [
    { label: translate("New template"), action: () => void openNewTemplate(tag) },
    { label: translate("Remove tag"), action: () => void remove() },
  ];
  showMenu(anchor, outline.readOnly ? entries : [...entries, ...edits]);
}

/**
 * Offers to take the powerup named by the badge's data-code off the line. No menu opens in a
 * read-only outline or for a code that is tagged only by program. For the TagTemplate powerup, the
 * menu also leads to the popup with the fields of the template.
 */
export function showPowerup(
  outline: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  anchor: HTMLElement,
): void {
  const code = anchor.dataset.code!;
  if (outline.readOnly || powerupOnlyProgrammaticTagging(code)) return;
  const remove = () =>
    outline.writes.add("removePowerup", async () => findZib(outline, zibId)?.removePowerupByCode(code));
  const template = code === BuiltInPowerupCode.TagTemplate ? findZib(outline, zibId) : undefined;
  // Reached only from the entry that exists when template was found, which is why the assertion
  // holds.
  const showFields = () =>
    show(<TemplateFields key={zibId} template={template!} outline={outline} anchor={anchor} onClose={close} />);
  // The fields open in a later task, so the click on the entry is through before show renders the
  // popup synchronously.
  showMenu(anchor, [
    ...(template ? [{ label: translate("Fields of the template"), action: () => setTimeout(showFields) }] : []),
    { label: translate("Remove tag"), action: () => void remove() },
  ]);
}

/** The same was written elsewhere. */
export function offerMerge(outline: HierarchyEditorTreeController, { zibId }: EditorTreeNode, anchor: Element): void {
  const merge = async () => {
    // The order matters: pending writes finish first, then the cached texts are flushed, and only
    // then does the merge start, so that it works on notes that hold the latest text.
    await outline.writes.whenIdle();
    await flushAllTextCaches();
    await findZib(outline, zibId)?.mergeWithConceptsOrSiblingsWithMatchingKey();
  };
  const shortcut = keyHintOf("MergeZibWithDuplicateName");
  showMenu(anchor, [{ label: translate("Merge Bullet With Duplicate Name"), shortcut, action: () => void merge() }]);
}

/** What can be done with a portal. */
export function showPortalMenu(outline: HierarchyEditorTreeController, node: EditorTreeNode, anchor: Element): void {
  const { edits, writes } = outline;
  // Those around backlinks are stored nowhere.
  const isEditable = !outline.readOnly && findZib(outline, node.zibId) !== undefined;
  // The first line alone decides where the portal's lines come from: the parent of its note is the
  // origin. Without a first line, or without a parent, the entries for opening and showing the
  // origin are left out.
  const first = findZib(outline, node.childrenNodes[0]?.zibId);
  const origin = first?.parentZib();
  const entries: MenuEntry[] = [];
  if (origin) {
    const name = titleOrUntitled(origin);
    entries.push(
      { label: translate("Open “{{name}}”", { name }), action: () => void origin.zoomIntoZib() },
      { label: translate("Open beside"), action: () => void origin.zoomIntoZib({ openInNewPane: true }) },
    );
    // The assertion holds because origin was read from first.
    const show = () => showParent(first!.portalContext(node.zibId));
    const add = () => void writes.add("addParentToPortal", show);
    if (isEditable) entries.push({ label: translate("Show “{{name}}” above the lines", { name }), action: add });
  }
  if (isEditable) entries.push({ label: translate("Remove portal"), action: () => edits.removeLines([node]) });
  showMenu(anchor, entries);
}

/** From a portal that stays closed to where its lines are. */
export function scrollToOriginal({ tree, display }: HierarchyEditorTreeController, node: EditorTreeNode): void {
  const original = tree.getNodeForNodeId(node.associatedDuplicateNodeId ?? "");
  if (!original) return;
  // Scrolling comes before the search for the element, since rows come and go as one scrolls. If
  // the line still has no element, nothing lights up.
  display?.scrollTo(original);
  const line = display?.textElementOf(original)?.closest<HTMLElement>(".outline-line");
  if (line) lightUp(line);
}

/** Lists what a portal hides below a line. What is chosen joins the portal and takes the caret. */
export function showHiddenChildren(
  outline: HierarchyEditorTreeController,
  node: EditorTreeNode,
  anchor: Element,
): void {
  const zib = findZib(outline, node.zibId);
  if (!zib || outline.readOnly) return;
  const { portalId } = node;
  // The note as seen in this portal. The list and both ways of adding work on this same view, so
  // what is chosen is added where it was hidden.
  const view = zib.portalContext(portalId);
  const add = (name: string, write: () => Promise<unknown>, focusedId: string) =>
    holdingKeys(async () => {
      // The popup goes first, then the write runs, and the caret moves only after the sync is
      // done, because the new line has to be in the tree to take it. holdingKeys spans all of
      // these steps.
      close();
      await outline.writes.add(name, write);
      await outline.sync.whenDone();
      outline.focusOnChild(portalId, focusedId);
    });
  show(
    <HiddenChildrenPopup
      key={node._id}
      anchor={anchor}
      view={view}
      onClose={close}
      onChoose={(zibId) => add("addHiddenChild", () => showDescendant(view, zibId), zibId)}
      onAddAll={async (firstId) => {
        // All hidden children are added, but the caret goes to the first. Usage is recorded only
        // after this has succeeded.
        await add("addAll", () => showAllChildren(view), firstId);
        void recordUsage(Trackables.AllHiddenZibAdded);
      }}
    />,
  );
}

/**
 * Created by the first show and kept from then on.
 */
let root: Root | undefined;

/** One popup of a badge is open at a time. It is there at once: the next key is meant for it. */
function show(popup: ReactNode): void {
  // The container is not attached to the document here, so a popup has to bring itself onto the
  // page.
  root ??= createRoot(document.createElement("div"));
  flushSync(() => root!.render(popup));
}

/**
 * Empties the root without unmounting it, so the next show can use it again. Before the first
 * popup there is nothing to do.
 */
function close(): void {
  root?.render(null);
}
