/*
 * Serves two commands of the editor: one opens a new template for a tag, the other sets a template
 * on the zibs that the lookup hands over. Both wait for the lookup to settle, then read the tags
 * of its first zib alone. The user is asked for a tag only where those leave the choice open, and
 * the question needs the text element as its anchor.
 */
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { openNewTemplate } from "../outline/badges/new_template.ts";
import { chooseTag } from "./note_question.ts";

/** For the tag of the line or document. Where it has none, or several, the user says which. */
export async function makeTemplate(lookup: CommandLookup): Promise<void> {
  await lookup.settle();
  const tags = await tagsOf(lookup);
  const anchor = lookup.textElement?.getBoundingClientRect();
  // With no tag, or two and more, the question decides. Where there is no text element to put it
  // at, `tag` stays undefined and nothing opens.
  const tag = tags.length === 1 ? tags[0] : anchor && (await chooseTag(anchor, true));
  if (tag) await openNewTemplate(tag);
}

/** One of its tags' templates. Without any, that of a tag which it gets with it. */
export async function applyTemplate(lookup: CommandLookup): Promise<void> {
  await lookup.settle();
  const anchor = lookup.textElement?.getBoundingClientRect();
  const own = await templatesOf(await tagsOf(lookup));
  // Asked only when the tags bring no template. A set `tag` therefore means further down that it
  // was chosen here, and that a zib may still lack it.
  const tag = own.length === 0 && anchor ? await chooseTag(anchor) : undefined;
  const templates = tag ? await templatesOf([tag]) : own;
  const apply = (template: ZibObject) =>
    lookup.write("setTemplate", async (zibs) => {
      for (const zib of zibs) {
        // The tag is on the zib before its template is set, and a zib that has it already doesn't
        // get it again.
        if (tag && !zib.typeParentIds().includes(tag._id)) await zib.addTypeParent(tag);
        await zib.setTemplate(template, true, { contextRootZibId: lookup.outline?.tree.rootId });
      }
    });
  // One template is applied at once, and two or more are offered in a menu. With none, a chosen
  // tag leads to the toast, and without a tag nothing happens.
  const [first, ...others] = templates;
  if (first && others.length === 0) await apply(first);
  else if (first)
    showMenu(
      { getBoundingClientRect: () => anchor ?? new DOMRect() },
      templates.map((template) => ({
        label: template.getTemplateNameAsString(true),
        action: () => void apply(template),
      })),
    );
  else if (tag)
    toast.info(translate("“{{name}}” has no template yet.", { name: titleOrUntitled(tag) }), {
      action: { label: translate("New template"), run: () => void openNewTemplate(tag) },
    });
}

async function tagsOf({ zibs: [zib] }: CommandLookup): Promise<ZibObject[]> {
  return zib ? getZibCollection(zib.owner).findManyAsync(zib.typeParentIds()) : [];
}

async function templatesOf(tags: readonly ZibObject[]): Promise<ZibObject[]> {
  // The tags are read side by side, yet the templates stay in the order of the tags. One read that
  // fails makes the whole call fail.
  return (await Promise.all(tags.map((tag) => tag.getAllTemplatesForTagAsync()))).flat();
}
