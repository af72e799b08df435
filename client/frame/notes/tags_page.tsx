/*
 * Shows the page of tags and lets the user search, sort, pin and create them. A graph question
 * supplies the ids, and a reactive computation turns these, the search text and the stored order
 * into the rows on screen. Each row reads its own name, count and pin state from its tag. Creating
 * a tag asks for a name first and then opens the new tag's document for writing.
 */
import { type ReactElement, useState } from "react";
import { askForText } from "#client/editor/line/text_question.tsx";
import { createTag, isTagPinned, setIsTagPinned, sortedTags, type TagOrder } from "#client/model/tags/all_tags.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PinIcon, PlusIcon, SidebarSearchIcon, TagIcon } from "#client/ui/icons/icons.ts";
import { documentMenu } from "../documents/document_menu.ts";
import { openDocument } from "../documents/documents.ts";
import { type GraphQuestion, useGraphAnswer } from "../documents/use_graph_answer.ts";
import { writeInOpened } from "../panes/pane_carets.ts";
import { NoteRow, RowList } from "./row_list.tsx";
import { TagExamples } from "./tag_examples.tsx";

const { APPLIED_POWERUPS, TYPE_PARENT_DICT } = ZibFieldKeys;

const tagNumberIds: GraphQuestion<number[]> = {
  delayMs: 300,
  ask: (graph) => graph.getTagNumberIds(),
  // Decides whether a change makes the answer stale. A change without `paths` counts as relevant;
  // otherwise one path that starts with either key is enough, and a change that touches only other
  // fields is ignored.
  isConcernedBy: ({ paths }) =>
    !paths || paths.some((path) => path.startsWith(TYPE_PARENT_DICT) || path.startsWith(APPLIED_POWERUPS)),
};

const tagOrder = createSetting<TagOrder>({
  key: "tagsPageSortingAll",
  syncType: SettingSyncType.Sync,
  defaultValue: "MOST_INSTANCES",
});

/** All tags, the pinned ones first. Each leads to its page, which lists what has it. */
export function Tags(): ReactElement {
  // Stays falsy until there is an answer, which is different from an empty list: the code below
  // treats the two cases separately.
  const numberIds = useGraphAnswer(tagNumberIds);
  const [search, setSearch] = useState("");
  // This hook has to run on every render, so it stands before the early returns and works with an
  // empty list while the ids are missing. The order is read inside it, so choosing another one in
  // the select updates the list.
  const { order, tags, names } = useReactive(
    () => {
      const order = tagOrder.get();
      const tags = sortedTags(numberIds ?? [], search, CURRENT_KNOWLEDGE_BASE, order);
      return { order, tags, names: new Set(tags.map((tag) => tag.getTagNameAsString())) };
    },
    [numberIds, search],
    "tags",
  );
  // Without this blank state, "No tags yet" could flash up before the ids are known.
  if (!numberIds) return <div />;
  // Tests the ids and not the filtered `tags`: a search without matches must keep the page, or the
  // search field would vanish while someone types in it.
  if (numberIds.length === 0) {
    return (
      <div className="h-full overflow-y-auto px-6 pb-10">
        <EmptyState icon={TagIcon} title={translate("No tags yet")} className="pt-24" action={<NewTagButton />}>
          {translate("Type ## in a line to tag it. Everything with the same tag is listed together.")}
        </EmptyState>
        <div className="mx-auto max-w-[560px]">
          <TagExamples isOpenAtFirst />
        </div>
      </div>
    );
  }
  return (
    <Page action={<NewTagButton />}>
      <div className="mb-6 flex flex-wrap items-center gap-3">
        <PageTitle className="flex-1">{translate("Tags")}</PageTitle>
        <TextField
          className="w-60 min-w-0"
          icon={SidebarSearchIcon}
          aria-label={translate("Search tag")}
          placeholder={translate("Search tag")}
          value={search}
          onChange={setSearch}
        />
        <Select<TagOrder>
          aria-label={translate("Sort")}
          value={order}
          onChange={(next) => void tagOrder.set(next)}
          options={[
            { value: "MOST_INSTANCES", label: translate("Most used") },
            { value: "NAME", label: translate("A to Z") },
            { value: "NEWEST", label: translate("Newest") },
          ]}
        />
      </div>
      {tags.length === 0 ? (
        <p className="zq-clr-content-tertiary">{search && translate("Nothing found")}</p>
      ) : (
        <RowList
          count={tags.length}
          renderRow={(index) => <Tag key={tags[index]._id} tag={tags[index]} isFirst={index === 0} />}
        />
      )}
      {!search && <TagExamples isOpenAtFirst={false} present={names} />}
    </Page>
  );
}

function Tag({ tag, isFirst }: { tag: ZibObject; isFirst: boolean }): ReactElement {
  const { name, count, isPinned } = useReactive(
    () => ({ name: tag.getTagNameAsString(), count: tag.numTypeChildrenZib(), isPinned: isTagPinned(tag) }),
    [tag],
    "tag",
  );
  // `toggle` sets the opposite of the pin state last rendered, so a pinned tag gets `false`.
  const pinning = { isPinned, toggle: () => setIsTagPinned(tag, !isPinned) };
  // Only a count of 1 has its own text; 0 and 2 both go through the plural one with the number
  // filled in.
  return (
    <NoteRow zib={tag} isFirst={isFirst} menu={(zib) => documentMenu(zib, pinning)}>
      <TagIcon size={16} />
      <span className="min-w-0 flex-1 truncate font-medium">{name}</span>
      {isPinned && <PinIcon size={14} className="zq-clr-content-tertiary" />}
      <span className="min-w-[70px] shrink-0 text-end text-sm zq-clr-content-tertiary">
        {count === 1 ? translate("1 note") : translate("{{count, number}} notes", { count })}
      </span>
    </NoteRow>
  );
}

function NewTagButton(): ReactElement {
  const ask = async (anchor: DOMRect) => {
    const name = await askForText({
      anchor,
      draft: "newTag",
      label: translate("Name Your Tag"),
      description: translate("Tags can be used for tables, templates, and more!"),
      placeholder: translate('Ex. "Diseases", "Classes", etc.'),
      acceptButtonLabel: translate("Create"),
      icon: TagIcon,
    });
    // A missing name is passed on as an empty string. Nothing opens unless a tag comes back.
    const tag = await createTag(name ?? "");
    if (tag) void writeInOpened(openDocument(tag));
  };
  // The button is measured during the click itself, because `currentTarget` is no longer set once
  // the event has been handled.
  return (
    <Button
      kind="primary"
      startEnhancer={PlusIcon}
      onClick={({ currentTarget }) => void ask(currentTarget.getBoundingClientRect())}
    >
      {translate("Create Tag")}
    </Button>
  );
}
