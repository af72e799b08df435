/*
 * Lists the user's tags twice, the pinned ones and then all, and lets the user search, sort, pin
 * and create them. The graph gives only number ids, which sortedTags turns into tags in the wanted
 * order. Both lists share the search text, which lives in FastSession, but each keeps its order in
 * a setting of its own. The examples stand between the lists while nothing is searched for, and
 * the question for a new tag can lead to them.
 */
import { type ReactElement, useState } from "react";
import { askForText } from "#client/editor/line/text_question.tsx";
import { createTag, isTagPinned, setIsTagPinned, sortedTags, type TagOrder } from "#client/model/tags/all_tags.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { createSetting } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Page, PageTitle } from "#client/ui/display/page.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PinIcon, PlusIcon, SidebarSearchIcon, TagIcon } from "#client/ui/icons/icons.ts";
import { documentMenu } from "#client/window/documents/document_menu.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { type GraphQuestion, useGraphAnswer } from "#client/window/documents/use_graph_answer.ts";
import { writeInOpened } from "#client/window/panes/pane_carets.ts";
import { NoteRow, RowList } from "./row_list.tsx";
import { TagExamples } from "./tag_examples.tsx";

const { APPLIED_POWERUPS, TYPE_PARENT_DICT } = ZibFieldKeys;

/**
 * Asks the graph again only for changes that can make or unmake a tag. A change that doesn't tell
 * its paths is taken to be one. Otherwise a path has to begin with one of the two fields, which
 * includes paths that lead deeper into them.
 */
const tagNumberIds: GraphQuestion<number[]> = {
  delayMs: 300,
  ask: (graph) => graph.getTagNumberIds(),
  isConcernedBy: ({ paths }) =>
    !paths || paths.some((path) => path.startsWith(TYPE_PARENT_DICT) || path.startsWith(APPLIED_POWERUPS)),
};

/**
 * The keys must differ, or the two lists would share one order. Both start with the most used tags
 * first.
 */
const orderSetting = (key: string) =>
  createSetting<TagOrder>({ key, syncType: SettingSyncType.Sync, defaultValue: "MOST_INSTANCES" });
const pinnedOrder = orderSetting("tagsPageSortingPinned");
const allOrder = orderSetting("tagsPageSortingAll");

/** All tags, and above them the pinned ones once more. Each leads to its page, which lists what has it. */
export function Tags(): ReactElement {
  const numberIds = useGraphAnswer(tagNumberIds);
  const search = FastSession.tagsPageSearchQuery.useHook();
  // Made without the search text, so that it holds the tags a search hides, too. The examples use
  // it to leave out what the user already has.
  const names = useReactive(
    () => new Set(sortedTags(numberIds ?? []).map((tag) => tag.getTagNameAsString())),
    [numberIds],
    "tagNames",
  );
  const [areExamplesWanted, setExamplesWanted] = useState(false);
  // The search has to be cleared because the examples are not drawn during one. The flag then
  // changes the key of TagExamples, which mounts it anew: only so does it start open, and it
  // scrolls into view as it mounts.
  const seeExamples = () => {
    FastSession.tagsPageSearchQuery.set("");
    setExamplesWanted(true);
  };
  // Until the graph has answered the page stays blank, so that "No tags yet" doesn't flash up for
  // someone who has some.
  if (!numberIds) return <div />;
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
    <Page action={<NewTagButton seeExamples={seeExamples} />}>
      <div className="flex flex-wrap items-center gap-3">
        <PageTitle className="flex-1">{translate("Tags")}</PageTitle>
        <TextField
          className="w-60 min-w-0"
          icon={SidebarSearchIcon}
          aria-label={translate("Search tag")}
          placeholder={translate("Search tag")}
          value={search}
          onChange={(next) => FastSession.tagsPageSearchQuery.set(next)}
        />
      </div>
      <TagList title={translate("Pinned Tags")} numberIds={numberIds} search={search} setting={pinnedOrder} arePinned />
      {!search && (
        <TagExamples
          key={String(areExamplesWanted)}
          isOpenAtFirst={areExamplesWanted}
          comesIntoView={areExamplesWanted}
          present={names}
        />
      )}
      <TagList title={translate("Your Tags")} numberIds={numberIds} search={search} setting={allOrder} />
    </Page>
  );
}

interface TagListProps {
  title: string;
  numberIds: readonly number[];
  search: string;
  /** Each list has an order of its own. */
  setting: typeof allOrder;
  /** Only those. */
  arePinned?: boolean;
}

function TagList({ arePinned = false, numberIds, search, setting, title }: TagListProps): ReactElement | null {
  // The order is read in the same reactive function as the tags, so a new choice in the select
  // sorts the list again, and the two can't disagree.
  const { order, tags } = useReactive(
    () => {
      const order = setting.get();
      const found = sortedTags(numberIds, search, currentKnowledgeBaseId(), order);
      // The pinned ones are picked after sorting, and filter keeps their order.
      return { order, tags: arePinned ? found.filter(isTagPinned) : found };
    },
    [arePinned, numberIds, search, setting],
    "TagList",
  );
  // An empty list of pinned tags disappears, with or without a search. The list of all tags stays
  // during a search, to say that nothing was found.
  if (tags.length === 0 && (arePinned || !search)) return null;
  return (
    <section className="mt-6" aria-label={title}>
      <div className="mb-2 flex items-center justify-between">
        <h2 className="font-semibold text-ui">{title}</h2>
        <Select<TagOrder>
          aria-label={translate("Sort")}
          value={order}
          onChange={(next) => void setting.set(next)}
          options={[
            { value: "MOST_INSTANCES", label: translate("Most used") },
            { value: "NAME", label: translate("A to Z") },
            { value: "NEWEST", label: translate("Newest") },
          ]}
        />
      </div>
      {tags.length === 0 ? (
        <p className="text-ui zq-clr-content-tertiary">{translate("Nothing found")}</p>
      ) : (
        <RowList
          count={tags.length}
          renderRow={(index) => <Tag key={tags[index]._id} tag={tags[index]} isFirst={index === 0} />}
        />
      )}
    </section>
  );
}

/**
 * Name, count and pin are read reactively, so the row follows changes to its tag without the list
 * having to pass anything new.
 */
function Tag({ tag, isFirst }: { tag: ZibObject; isFirst: boolean }): ReactElement {
  const { name, count, isPinned } = useReactive(
    () => ({ name: tag.getTagNameAsString(), count: tag.numTypeChildrenZib(), isPinned: isTagPinned(tag) }),
    [tag],
    "tag",
  );
  // Goes to the menu of the row. The toggle sets the opposite of what the row shows at that time.
  const pinning = { isPinned, toggle: () => setIsTagPinned(tag, !isPinned) };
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

/**
 * On the page without tags seeExamples is left out, as the examples are already open there. The
 * question then has no second way to offer.
 */
function NewTagButton({ seeExamples }: { seeExamples?(): void }): ReactElement {
  // Takes the place of the button as a rectangle measured during the click. React clears
  // currentTarget once the handler is done, so it could not be read after an await.
  const ask = async (anchor: DOMRect) => {
    const name = await askForText({
      anchor,
      draft: "newTag",
      label: translate("Name Your Tag"),
      description: translate("Tags can be used for tables, templates, and more!"),
      placeholder: translate('Ex. "Diseases", "Classes", etc.'),
      acceptButtonLabel: translate("Create"),
      otherWay: seeExamples && { label: translate("See Community Examples"), run: seeExamples },
      icon: TagIcon,
    });
    // If no name was given, createTag gets an empty one. The page changes only when a tag comes
    // back.
    const tag = await createTag(name ?? "");
    if (tag) void writeInOpened(openDocument(tag));
  };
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
