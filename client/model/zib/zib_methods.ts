/** All families of methods that the model itself gives to Zibs. Importing this registers them. */
import "../card_settings/card_direction.ts";
import "../card_settings/card_items.ts";
import "../card_settings/column_cards.ts";
import "../card_settings/enabled_cards.ts";
import "../card_settings/multiple_choice.ts";
import "../decks/cached_counts.ts";
import "../decks/deck_status.ts";
import "../decks/exams.ts";
import "../decks/practice_entries.ts";
import "../documents/descendants_through_portals.ts";
import "../documents/documents.ts";
import "../documents/navigation.ts";
import "../documents/sources.ts";
import "../documents/where_shown.ts";
import "../lines/bullets.ts";
import "../lines/card_delimiters.ts";
import "../lines/code_blocks.ts";
import "../lines/formats.ts";
import "../lines/headings.ts";
import "../lines/typed_text.ts";
import "../merging/aliases.ts";
import "../merging/known_duplicates.ts";
import "../merging/merge_history.ts";
import "../moves/outline_levels.ts";
import "../moves/tree_moves.ts";
import "../payloads/drawing_items.ts";
import "../payloads/media.ts";
import "../payloads/suggestions.ts";
import "../portals/in_view.ts";
import "../portals/portal_children.ts";
import "../portals/portal_context.ts";
import "../portals/portal_items.ts";
import "../portals/portal_writing.ts";
import "../powerups/powerup_reading.ts";
import "../properties/property_reading.ts";
import "../properties/slots.ts";
import "../references/reference_reading.ts";
import "../search_portals/queries.ts";
import "../search_portals/results.ts";
import "../search_portals/views.ts";
import "../tables/table_columns.ts";
import "../tables/rows.ts";
import "../tables/table_cards.ts";
import "../tags/tag_reading.ts";
import "../templates/applied_templates.ts";
import "../templates/property_overview.ts";
import "../templates/template_items.ts";
import "../todos/todo_status.ts";
import "./writing_fields.ts";
import "./lazy_relations.ts";
import "./list_items.ts";
import "./tree_reading.ts";
import { announceZibMethods } from "./zib_object.ts";

// Imports are evaluated before this call, so the families above have registered by the time these
// names are announced. The methods named here come from `seldom_methods.ts` instead, which the
// arrow function imports only when it is called; until then that module costs nothing at startup.
// The names are written out because they can't be read from a module that hasn't been loaded, so
// renaming a method there means changing its string here too. Calling the function again does no
// harm: a dynamic import of the same module evaluates it once and gives the same module
// afterwards. A static import of that file above would undo the delay.
announceZibMethods(
  [
    "_innerSetDrawingItemsDirectly",
    "addAllSlots",
    "addEmbeddedSearch",
    "addOrReplaceInlineAudio",
    "addPowerupByCode",
    "addTypeChildren",
    "addTypeParent",
    "allCardIdsInDeck",
    "allCramItemsCount",
    "allZibNeededForExporting",
    "cardsThatWillBecomeDueInAnHourCount",
    "changeLearningContent",
    "changePortalType",
    "checkDeletePowerupPropertyAndAssociatedPowerup",
    "childrenZibsWithKeyAsync",
    "clearDrawingTrash",
    "clearOldDrawingTrash",
    "cloneTemplate",
    "conceptsWithMatchingKey",
    "convertInlineAudioToAudioRecording",
    "copyOtherPortal",
    "copyViewFromOtherPortal",
    "countCardsScheduledInDeckBetween",
    "countEditLaterItemsInDeck",
    "countOfActiveCardsInDeckFromTinyGraphIncludePausedCards",
    "deckNextPracticeTime",
    "deleteColumn",
    "doneLearningMoveOutOfInProgress",
    "duplicateSubtreeFromThisInto",
    "earliestExamDateDeckInSlowAsync",
    "ensureLearnPdfContentMigratedToChildren",
    "getAbandonedZibIdsInToRemove",
    "getAllAliveDrawingItems",
    "getAllDeletedDrawingItems",
    "getDecksInSlowAsync",
    "getDrawingItemChildrenZibs",
    "getExamDecksInSlowAsync",
    "getLearningContent",
    "getOrCreateAssociatedAudioRecordingDocument",
    "getOrCreatePropertyOptionWithText",
    "getOrCreateSlotChildAsync",
    "getOrderedDueCardDependenciesAsync",
    "hasDuplicateChildrenWithKeyAsync",
    "inferSlotsOnCreation",
    "inferredValueForSlotPointingAtTag",
    "makeVisibleInDocumentOrCreatePortal",
    "merge",
    "mergeAll",
    "mergeAndSetAlias",
    "mergeWithConceptsOrSiblingsWithMatchingKey",
    "mergeWithConceptsWithMatchingKey",
    "mergeWithSiblingsWithMatchingKey",
    "moveZibs",
    "notYetLearnedCardCountInDeck",
    "notYetLearnedCardIdsInDeck",
    "outdentZib",
    "potentialSlotsAsync",
    "practicedTodayCounts",
    "pullSiblingsBelowUnderneathOnCollapse",
    "remove",
    "removePowerupByCode",
    "removeTypeParent",
    "removeUsedAsTagPowerupIfNoTypeChildren",
    "replaceInPlaceWithPortal",
    "saveDrawingItemsInMainProcess__LAGGY__",
    "setDrawingItemDiffs__RUNS_IN_WORKER__",
    "setDrawingItems__RUNS_IN_WORKER__",
    "setExtraDrawingInfo",
    "setParentMove",
    "setPluginPowerupUserVisibleProperty",
    "setPowerupDict",
    "setPowerupProperty",
    "setPowerupPropertyAsEnum",
    "setPowerupPropertyAsId",
    "setSlotValue",
    "setZibTypeAndCardDirectionForSlotInstance",
    "shiftZibsRelative",
    "siblingZibsWithMatchingKey",
    "sortChildren",
    "togglePowerup",
    "updateThisInstanceToMatchTemplate",
  ],
  () => import("./seldom_methods.ts"),
);
