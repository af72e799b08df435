/*
 * Turns a trigger typed at the caret into the popup that completes it, or into nothing when the
 * trigger has no meaning at that place. The slash gets a menu of its own; the others become a
 * SearchMenu made of three parts: a search, a way to show a hit, and what choosing a hit does to
 * the text. Triggers that need the outline are decided first, and what is left goes on to those
 * that only need a text, so an editor without an outline can call that second step directly.
 * Notes, tags and portals share one builder and differ in the functions handed to it.
 */
import { startOfLearningDay } from "#client/records/learning_days.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { SearchHit } from "#client/search/search_hits.ts";
import { isKindOfProgram, type ZibSearchInfo } from "#client/search/search_info.ts";
import { LookupSession, searchWhileTyping } from "#client/search/search_session.ts";
import { searchTagsWhileTyping } from "#client/search/tag_search.ts";
import { getDateFormat } from "#client/settings/date_format.ts";
import { getNextDayStartsAtHour } from "#client/settings/learning_day_settings.ts";
import type { EmojiHit } from "#client/ui/pickers/emojis.ts";
import { CommandLookup } from "../commands/command_lookup.ts";
import type { InlineLookup, LookupPopup } from "../line/input/inline_lookup.ts";
import { readTriggers } from "../line/input/lookup_triggers.ts";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import type { TextOwner } from "../outline/needs.ts";
import { suggestionOfHit } from "../references/note_hits.tsx";
import { type DayHit, findDays } from "./days.ts";
import { addTag, type ChoiceAt, insertDay, insertEmoji, insertPortal, insertReference } from "./note_choices.ts";
import { withNamedNoteFirst, withNotesBeforeTheirFolders, withOfferBeforePartialHits } from "./offer_to_create.ts";
import { noteAtCaret } from "./pending_reference.ts";
import { type RecentChoices, recentPortals, recentReferences, recentTags } from "./recent_choices.ts";
import { whenRecentWritingCanBeFound } from "./recent_writing.ts";
import { SearchMenu } from "./search_menu.ts";
import { SlashMenu } from "./slash_menu.ts";

export interface TextMenuOptions {
  outline: TextOwner;
  lookup: InlineLookup;
}

export interface CaretMenuOptions extends TextMenuOptions {
  outline: HierarchyEditorTreeController;
}

/** Nothing for characters that mean nothing yet. */
export function menuFor(trigger: string, options: CaretMenuOptions): LookupPopup | undefined {
  // The signs are read at each call and compared doubled: with "#" as the tag sign, "##" is what
  // opens the tag menu.
  const { tag } = readTriggers();
  // A prefix is enough here, while the other triggers must match exactly. As this test comes
  // first, a trigger that begins with a slash never reaches them.
  if (trigger.startsWith("/")) return new SlashMenu(options);
  // What can't become a tag or a portal here stays as it was typed.
  const { place } = new CommandLookup(options.outline);
  // A tag needs a note to sit on as well as a place that holds tags; a portal, below, needs only a
  // place that holds portals. Without a place both end here.
  if (trigger === tag + tag && !(place?.note && place.holds.has("tag"))) return undefined;
  if (trigger === "((" && !place?.holds.has("portal")) return undefined;
  // Both the chooser and the search are handed over as they are: noteMenu compares them by
  // identity.
  if (trigger === tag + tag) return noteMenu(options, addTag, recentTags, searchTagsWhileTyping);
  if (trigger === "((") return noteMenu(options, insertPortal, recentPortals);
  return textMenuFor(trigger, options);
}

/** What these bring stands in the text itself. */
export function textMenuFor(trigger: string, options: TextMenuOptions): LookupPopup | undefined {
  if (trigger === readTriggers().reference.repeat(2)) return noteMenu(options, insertReference, recentReferences);
  if (trigger === "!!") return dayMenu(options);
  return trigger === "%%" ? emojiMenu(options) : undefined;
}

function noteMenu<Options extends TextMenuOptions>(
  options: Options,
  choose: ChoiceAt<SearchHit, Options>,
  recent: RecentChoices,
  find = searchWhileTyping,
): LookupPopup {
  const { lookup, outline } = options;
  // Taken once, so that the recent choices, the search and the wait for recent writing all concern
  // the same knowledge base.
  const { knowledgeBaseId } = outline.notes;
  // What is typed may be found there by the time the search is over.
  const searchContextZibId = noteAtCaret(outline);
  const searchOptions = {
    knowledgeBaseId,
    addNewZibPlaceholder: true,
    wantsNamed: true,
    numResults: 8,
    searchContextZibId,
    // isKindOfProgram takes the code first and the count second, the other way round than they are
    // unpacked here.
    filterFn: ({ NUM_TYPE_CHILDREN_LAZY_CACHE: numTagged, POWERUP_CODE }: ZibSearchInfo) =>
      !isKindOfProgram(POWERUP_CODE, numTagged),
  };
  // The kind of note to offer is told by which functions came in. "((" brings insertPortal and the
  // default search, so it is undefined there. A wrapper around insertReference or
  // searchTagsWhileTyping would no longer be recognised.
  const wanted = choose === insertReference ? "reference" : find === searchTagsWhileTyping ? "tag" : undefined;
  return new SearchMenu({
    label: translate("Notes"),
    isOfNotes: true,
    lookup,
    search: new LookupSession<SearchHit>(
      (query) =>
        query === ""
          ? recent.hits(knowledgeBaseId)
          : find(query, searchOptions).then((hits) => {
              // The steps build on each other: for references the notes move before their folders,
              // then the note with the typed name goes first, and last the offer finds its place
              // before the partial hits. An empty query skips all this and shows the recent
              // choices.
              const found = wanted === "reference" ? withNotesBeforeTheirFolders(hits) : hits;
              return withOfferBeforePartialHits(withNamedNoteFirst(found, String(query)), wanted);
            }),
      whenRecentWritingCanBeFound(knowledgeBaseId),
    ),
    toSuggestion: suggestionOfHit,
    isNew: ({ type }) => type === "newZib",
    choose: choose(options),
  });
}

function dayMenu(options: TextMenuOptions): LookupPopup {
  // Read once and without a dependency: a menu that stays open over the start of a day keeps the
  // day it was opened on.
  const [today, format] = Tracker.nonreactive(() => [
    startOfLearningDay(currentTimeMs(), getNextDayStartsAtHour()),
    getDateFormat(),
  ]);
  return new SearchMenu<DayHit>({
    label: translate("Days"),
    lookup: options.lookup,
    search: new LookupSession(async (query) => findDays(String(query), today, format)),
    toSuggestion: ({ name, text }) => ({ id: text, label: name, description: text }),
    choose: insertDay(options),
  });
}

/**
 * Only the type of a hit is imported above, which leaves nothing at run time. The list itself is
 * loaded by the first search, and later searches get the same module.
 */
function emojiMenu(options: TextMenuOptions): LookupPopup {
  return new SearchMenu<EmojiHit>({
    label: translate("Emojis"),
    lookup: options.lookup,
    search: new LookupSession(async (query) =>
      (await import("#client/ui/pickers/emojis.ts")).findEmojis(String(query)),
    ),
    toSuggestion: ({ name, text }) => ({ id: text, label: `${text} ${name}` }),
    choose: insertEmoji(options),
  });
}
