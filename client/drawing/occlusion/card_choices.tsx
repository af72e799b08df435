/*
 * Shows how many cards a picture's covers make and lets the user choose how they ask. The count
 * and the order come from the picture's cards, while the switch for covering all is a field of the
 * note. Changes are written to these two, and the reactive read brings the new values back, so the
 * component keeps no state. A key handler for the surrounding popup flips the same field as the
 * switch.
 */
import type { KeyboardEvent, ReactElement } from "react";
import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { Select } from "#client/ui/controls/select.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CardsIcon } from "#client/ui/icons/icons.ts";
import type { CoverOrder, PictureCards } from "./picture_cards.ts";

interface CardChoicesProps {
  zib: ZibObject;
  cards: PictureCards;
  /** Where the user came to make cards. */
  hasHint: boolean;
}

/** How many cards the covers of a picture make, and how these ask. */
export function CardChoices({ cards, hasHint, zib }: CardChoicesProps): ReactElement {
  // Read together, so that a change to the note or its cards gives one new set of values. Where
  // the reactive read of the note gives nothing, the note passed in is used.
  const { hidesAll, order, count } = useReactive(
    () => ({
      hidesAll: !!(zib.reactOnUpdates() ?? zib)[ZibFieldKeys.HIDE_ALL_TEST_ONE],
      order: cards.order,
      count: cards.count,
    }),
    [zib, cards],
    "CardChoices",
  );
  // With no covers yet, the hint stands in place of the number only where the user came to make
  // cards. Elsewhere it reads as 0 cards.
  return (
    <>
      <span className="flex flex-1 items-center gap-2 zq-clr-content-secondary">
        <CardsIcon size={16} />
        {count === 0 && hasHint
          ? translate("Click and drag to create cards")
          : count === 1
            ? translate("1 card")
            : translate("{{count, number}} cards", { count })}
      </span>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is in it */}
      <label className="mr-6 flex items-center gap-2">
        {translate("Cover all, ask one")}
        <Switch
          checked={hidesAll}
          onChange={() => void zib.toggleHideAllTestOne()}
          aria-label={translate("Cover all, ask one")}
        />
      </label>
      {translate("Order")}
      <Select<CoverOrder>
        aria-label={translate("Order")}
        value={order}
        onChange={(next) => void cards.setOrder(next)}
        options={[
          { value: "random", label: translate("Random") },
          { value: "sequence", label: translate("In order") },
          { value: "both", label: translate("In order, and each box") },
        ]}
      />
    </>
  );
}

/** Of the whole popup: the key does what the switch does, unless somebody is writing. */
export function toggleByKey(event: KeyboardEvent, zib: ZibObject): void {
  // Looks up from the target, so that a key typed in an element nested in editable text counts as
  // writing too.
  const isWriting = (event.target as Element).closest("input, textarea, [contenteditable]");
  if (event.defaultPrevented || isWriting) return;
  if (!matchesShortcutAction(event.nativeEvent, "ImageOcclusionToggleForceRevealOtherClozes")) return;
  // Claimed only once the shortcut has matched. All other keys go on to whoever handles them.
  event.preventDefault();
  event.stopPropagation();
  void zib.toggleHideAllTestOne();
}
