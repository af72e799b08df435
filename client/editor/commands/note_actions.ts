/*
 * Defines the commands that change what a note is: its form, privacy, card settings, headings,
 * colours, type and template role. Plain on/off states pair a reader with a setter through toggle,
 * and one-way changes go through forEachZib. Commands that must ask, load a module or move the
 * focus have their own run, which settles the lookup or runs a toggle before reading notes, then
 * writes through the lookup. Questions come before the write they guard, so declining leaves the
 * notes as they were.
 */
import { removalDialogs } from "#client/model/needs.ts";
import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { askForLaterMessage, writeLaterMessage } from "../outline/badges/later_message.tsx";
import { type CommandAction, type CommandActions, forEachZib, toggle } from "./command_action.ts";
import type { CommandLookup, NamedNote } from "./command_lookup.ts";
import { toggleTodos } from "./toggle_todos.ts";

const { Callout, CardCluster, Columns, DisableCards, MultiLineCard, SingleColumn } = BuiltInPowerupCode;
const { TagTemplate, TypeInAnswer, UsedAsTag } = BuiltInPowerupCode;
const { HIDE_ALL_TEST_ONE } = ZibFieldKeys;

/**
 * Kept apart from the table because markForLater runs this toggle first and then asks for a
 * message.
 */
const editLater = toggle(
  (zib) => zib.isInEditLater(),
  (zib, isOn) => zib.setEditLater(isOn, { withMessage: true }),
);

const privacy = toggle(
  (zib) => zib.getDirectlyHasPrivatePowerup(),
  (zib, isOn) => zib.setIsPrivate(isOn),
);

/** What is set on notes: their form, their kind, their cards. */
export const noteActions: CommandActions = {
  listItem: toggle(
    (zib) => zib.getIsListItem(),
    (zib, isOn) => zib.setIsListItem(isOn),
  ),
  hideBullet: toggle(
    (zib) => zib.getIsIndividualNoBullet(),
    (zib, isOn) => zib.setIndividualNoBullet(isOn),
    undefined,
    selectedInDocument,
  ),
  quote: toggle(
    (zib) => zib.getIsQuote(),
    (zib, isOn) => zib.setIsQuote(isOn),
  ),
  callout: toggle(
    (zib) => zib.hasPowerup(Callout),
    async (zib, isOn) => {
      // The callout is set before its icon, since the icon is a property of that powerup.
      // Switching off needs no second step.
      await zib.setIsCallout(isOn);
      if (isOn) await zib.setPowerupProperty(Callout, PowerupSlotCodes.Callout.BulletIcon, ["💡"]);
    },
  ),
  codeBlock: toggle(
    (zib) => zib.getIsCode(),
    (zib, isOn) => zib.setIsCode(isOn),
  ),
  document: toggle(
    (zib) => zib.isTaggedAsDocument(),
    (zib, isOn) => zib.setIsDocument(isOn),
  ),
  folder: toggle(
    (zib) => zib.isExplicitFolder(),
    (zib, isOn) => zib.setIsFolder(isOn),
  ),
  private: {
    ...privacy,
    async run(lookup) {
      // The toggle has to finish first: the message and the question below both read the privacy
      // that results from it.
      await privacy.run(lookup);
      tellOfPrivacy(lookup.zibs);
      const hidden = lookup.zibs.filter((zib) => zib.getDirectlyHasPrivatePowerup());
      // Asked only when a selected note is itself marked private now, so making notes public skips
      // it. The dialog may be absent, and a falsy answer means nothing is unshared.
      const unshare = hidden.length > 0 && (await removalDialogs().unsharingQuestion?.(hidden, true));
      if (unshare) await unshare();
    },
  },
  todo: { run: toggleTodos },

  typeInAnswer: toggle(
    (zib) => zib.hasPowerup(TypeInAnswer),
    async (zib, isOn) => {
      // The call takes no target state; isOn only decides whether the use is recorded.
      await zib.togglePowerup(TypeInAnswer);
      if (isOn) void recordUsage("addTypeInAnswerPowerup");
    },
  ),
  editLater: { ...editLater, run: markForLater },
  enableCards: toggle(
    // Clozes may be asked where front and back are not.
    (zib) => zib.isFlashcardEnabled() || zib.canGenerateCards(),
    (zib, isOn) => zib.setForgetForFrontBack(!isOn),
  ),
  forwardCard: toggle(
    (zib) => ["front", "both"].includes(zib.getFlashcardDirection()),
    (zib) => zib.toggleEnableForwardSR(),
    hasBack,
  ),
  backwardCard: toggle(
    (zib) => ["back", "both"].includes(zib.getFlashcardDirection()),
    (zib) => zib.toggleEnableBackSR(),
    hasBack,
  ),
  cardItem: toggle(
    (zib) => zib.getIsCardItem(),
    (zib, isOn) => zib.setIsCardItem(isOn),
  ),
  extraDetail: toggle(
    (zib) => zib.getIsExtraCardDetail(),
    (zib, isOn) => zib.setIsExtraCardDetail(isOn),
  ),
  hideAllTestOne: toggle(
    (zib) => !!zib[HIDE_ALL_TEST_ONE],
    (zib) => zib.toggleHideAllTestOne(),
    ({ key, value }) => clozeIdentifiersInText([...(key ?? []), ...(value ?? [])]).length > 0,
  ),
  cardCluster: toggle(
    (zib) => zib.hasPowerup(CardCluster),
    (zib) => zib.togglePowerup(CardCluster),
  ),
  disableDescendants: {
    // The length check matters because every is true for an empty list, which would show the
    // command as on with nothing selected.
    isOn: ({ zibs }) => zibs.length > 0 && zibs.every(hasDisabledDescendants),
    async run(lookup) {
      await lookup.settle();
      // A mixed selection counts as off, so the first run disables cards below all of the notes.
      const next = !lookup.zibs.every(hasDisabledDescendants);
      const { mayDisableCardsBelow } = await import("#client/model/card_settings/disabling_question.ts");
      if (next && !(await mayDisableCardsBelow(lookup.zibs))) return;
      await lookup.write("disableDescendants", async (zibs) => {
        // togglePowerup flips, so notes already in the wanted state are skipped. With A disabled
        // and B not, next is true and only B is toggled; flipping both would just swap them.
        for (const zib of zibs) if (hasDisabledDescendants(zib) !== next) await zib.togglePowerup(DisableCards);
      });
    },
  },
  mergeClozes: forEachZib((zib) => zib.mergeAllClozes()),
  resetCards: { run: resetCards },
  resetCardsDeep: { run: resetCardsBelow },

  heading1: heading(1),
  heading2: heading(2),
  heading3: heading(3),
  heading4: heading(4),
  heading5: heading(5),
  heading6: heading(6),
  normalText: heading(undefined),
  highlightGray: highlight("Gray"),
  highlightRed: highlight("Red"),
  highlightOrange: highlight("Orange"),
  highlightYellow: highlight("Yellow"),
  highlightGreen: highlight("Green"),
  highlightBlue: highlight("Blue"),
  highlightPurple: highlight("Purple"),
  noHighlight: highlight(undefined),

  concept: forEachZib((zib) => zib.setType(ZibType.CONCEPT)),
  descriptor: forEachZib((zib) => zib.setType(ZibType.DESCRIPTOR)),
  question: {
    ...forEachZib((zib) => zib.setType(ZibType.DEFAULT_TYPE)),
    // Offered as soon as one selected note is a concept or descriptor, since only those have a
    // type to go back from.
    isOffered: ({ zibs }) => zibs.some(({ type }) => type === ZibType.CONCEPT || type === ZibType.DESCRIPTOR),
  },
  property: toggle(
    (zib) => zib.getIsSlot(),
    (zib, isOn) => zib.setIsSlot(isOn),
  ),
  template: toggle(
    (zib) => zib.hasPowerup(TagTemplate),
    (zib) => zib.togglePowerup(TagTemplate),
  ),
  automaticTemplate: toggle(
    (zib) => automaticTemplateId(zib.parentZib()) === zib._id,
    async (zib, isOn) => (await zib.parentZibAsync())?.setAutoActivateTemplateForTag(isOn ? zib._id : undefined),
  ),
  tagWithParent: forEachZib(async (zib) => {
    // Columns and cells are notes that nobody has written.
    const above = (await zib.getAncestorsAsync()).filter((each) => each !== zib);
    // Takes the last entry that is neither layout nor stands for a slot. If none is left, the note
    // gets no tag.
    const parent = above.findLast((each) => !isLayout(each) && each.getSlotThisRepresentsId() === undefined);
    if (parent) await zib.addTypeParent(parent);
  }),
  addProperties: forEachZib((zib) => zib.addAllSlots()),
  sortChildren: forEachZib((zib) => zib.sortChildren()),
  sortChildrenDown: forEachZib((zib) => zib.sortChildren("DESC")),
  alias: {
    run: (lookup) =>
      holdingKeys(async () => {
        // Taken before the wait, so the popup is anchored to the element the command started from.
        // The note itself is read only after settling.
        const { textElement } = lookup;
        const [{ editAliases }] = await Promise.all([import("../references/alias_popup.tsx"), lookup.settle()]);
        if (textElement && lookup.zibs[0]) editAliases(lookup.zibs[0], textElement);
      }),
  },
  mergeDuplicate: {
    isOffered: ({ zibs: [zib] }) => zib?.type === ZibType.CONCEPT || zib?.hasSiblingZibsWithMatchingKey() === true,
    async run(lookup) {
      await lookup.settle();
      const { outline } = lookup;
      const [zib] = lookup.zibs;
      if (!zib || !(await zib.mergeWithConceptsOrSiblingsWithMatchingKey())) return;
      // It may stand in a portal now. Else the next letter would go into the title.
      await outline?.sync.whenDone();
      // A note can have several lines in the tree; the first gets the focus, and with none the
      // focus stays where it is.
      const [line] = outline?.tree.nodesOf(zib._id) ?? [];
      if (line) outline?.focus.focusOn(line);
    },
  },
};

function isLayout(zib: ZibObject): boolean {
  return zib.hasPowerup(Columns) || zib.hasPowerup(SingleColumn);
}

/**
 * Gives undefined without a parent or a reference, which equals no note's id, so the toggle reads
 * as off.
 */
function automaticTemplateId(tag: ZibObject | undefined): string | undefined {
  return tag?.getPowerupPropertyReferencedZibId(UsedAsTag, PowerupSlotCodes.UsedAsTag.AutoActivate);
}

/** Nothing on screen shows it. A note may also be private by what it stands in. */
function tellOfPrivacy(zibs: readonly ZibObject[]): void {
  const hidden = zibs.filter((zib) => zib.getHasAncestorWithPrivatePowerup());
  // Counts the notes that are still private, or all of them when none is. If two of three remain
  // private, the message speaks of 2; if none does, it speaks of 3.
  const count = hidden.length || zibs.length;
  const title = titleOrUntitled(zibs[0]);
  if (zibs.length === 1)
    toast.info(
      hidden.length > 0
        ? translate("“{{title}}” is private: AI never gets it.", { title })
        : translate("“{{title}}” is no longer private.", { title }),
    );
  else if (zibs.length > 1)
    toast.info(
      hidden.length > 0
        ? translate("{{count, number}} notes are private: AI never gets them.", { count })
        : translate("{{count, number}} notes are no longer private.", { count }),
    );
}

/**
 * A back is either the note's own value or a child carrying the multi-line powerup, so a card with
 * an empty value can still have a direction.
 */
function hasBack(zib: ZibObject): boolean {
  return !!zib.value || zib.anyChildHasPowerup(MultiLineCard);
}

function hasDisabledDescendants(zib: ZibObject): boolean {
  return zib.hasPowerup(DisableCards);
}

/** For a single line the user can say what is to be done. */
async function markForLater(lookup: CommandLookup): Promise<void> {
  void recordUsage(Trackables.ToggleEditLaterShortcut);
  let answer: Promise<RichText | undefined> | undefined;
  // What is typed until the field is there belongs into it.
  await holdingKeys(async () => {
    await editLater.run(lookup);
    const { textElement, hasSelectedLines, zibs } = lookup;
    // No question for a selection of lines, without an element to anchor to, or when the toggle
    // has just switched the mark off.
    if (hasSelectedLines || !textElement || !zibs[0]?.isInEditLater()) return;
    // Stored rather than awaited, so that the keys are held only until the field is asked for.
    // Awaiting it here would hold them until the user had finished answering.
    answer = askForLaterMessage({ anchor: textElement.getBoundingClientRect() });
  });
  if (!answer) return;
  const message = await answer;
  // The caret returns to the line whether or not a message was given; an empty one writes nothing.
  lookup.line?.focus();
  if (!message?.length) return;
  await lookup.write("setEditLaterMessage", ([zib]) => writeLaterMessage(zib, message));
}

function heading(level: number | undefined) {
  return forEachZib((zib) => zib.setFontSize(level));
}

/** Of selected lines those with words. If all have the colour they lose it, as they would a mark. */
function highlight(color: string | undefined): CommandAction {
  // Paints one note after another. The usage records are not awaited, so they do not delay the
  // colours.
  const paint = async (zibs: ZibObject[], next: string | undefined) => {
    for (const zib of zibs) {
      void recordUsage("addHighlightFromSlashMenu");
      await zib.setHighlightColor(next);
      void recordUsage("setHighlightColor");
    }
  };
  const paintSelected = (zibs: ZibObject[]) => {
    // Removing a colour also covers lines without words, so an empty line that has one loses it
    // too.
    const lines = color ? zibs.filter((zib) => !zib.isTextEmpty()) : zibs;
    // Two yellow lines given yellow lose it, while a yellow and a red one both become yellow. If
    // no line has words, every is true but there is nothing to paint.
    return paint(lines, lines.every((zib) => zib.getHighlightColor() === color) ? undefined : color);
  };
  // Without selected lines the colour is set as it is, so choosing the same one again does not
  // remove it.
  return {
    run: (lookup) =>
      lookup.write(
        "highlightLines",
        (zibs) => (lookup.hasSelectedLines ? paintSelected(zibs) : paint(zibs, color)),
        lookup.selectedRangeRecursively,
      ),
  };
}

/** All that is shown as selected, but for what portals show: that lives in other documents. */
function selectedInDocument({ rows, selectedRangeRecursively }: CommandLookup): readonly NamedNote[] {
  // The portals that the rows themselves stand in. Notes reached through some other portal are
  // dropped, while those outside portals stay.
  const shownIn = new Set(rows.map(({ portalId }) => portalId));
  return selectedRangeRecursively.filter(({ portalId }) => !portalId || shownIn.has(portalId));
}

async function resetCards(lookup: CommandLookup): Promise<void> {
  const question = translate(
    "Reset practice history for {{count,number}} bullets? The flashcards created from the bullet will return to your queue as if they were new cards.",
    { count: lookup.lines.length },
  );
  if (!(await confirmUser(question, { acceptButtonLabel: translate("Reset") }))) return;
  // The resets of the notes run side by side, and the write lasts until all have finished.
  await lookup.write("resetFlashcards", (zibs) => Promise.all(zibs.map((zib) => zib.resetRepetitionHistory())));
}

async function resetCardsBelow(lookup: CommandLookup): Promise<void> {
  await lookup.settle();
  const [zib] = lookup.zibs;
  if (!zib) return;
  // Gathered before the question, because its number is shown there. The note itself is counted
  // apart: with 4 below, the text says 4 and 5 histories are reset.
  const below = await zib.allDescendantsAndZibInDescendantPortalsAsync();
  const question = translate(
    "Reset practice history for this bullet and {{count, number}} descendant of this bullet? The flashcards created from this bullet and all descendant bullets will return to your queue as if they were new cards.",
    { count: below.length },
  );
  if (!(await confirmUser(question, { acceptButtonLabel: translate("Reset") }))) return;
  // Uses the list gathered above instead of the notes handed to the callback, so what is reset is
  // what the user confirmed.
  await lookup.write("resetFlashcards", () =>
    Promise.all([zib, ...below].map((each) => each.resetRepetitionHistory())),
  );
}
