/*
 * Lays the controls for covers over a drawing canvas: check boxes that join covers into one card,
 * a menu for labels, link and card state, and a hint about merging. Covers are read from the
 * controller's store in each render, and the first selected one decides which card is the current
 * one. Changes to covers go back to the store as steps of the canvas's undo. Whether a card is
 * asked belongs to the note instead, so its undo is handed to the canvas as a foreign step.
 */
import { type ReactElement, useEffect, useLayoutEffect, useRef, useState } from "react";
import { askForText } from "#client/editor/line/text_question.tsx";
import { askForNote } from "#client/editor/query_builder/note_question.tsx";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { withoutUndefined } from "#client/runtime/values/records.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon, LinkV2Icon, MergeIcon, ZoomInButtonIcon, ZoomOutButtonIcon } from "#client/ui/icons/icons.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import { DCClientPoint } from "../items/points.ts";
import { placeMenu } from "../toolbar/place_menu.ts";
import { useSelectionUpdates } from "../toolbar/use_selection_updates.ts";
import { textOfLabel } from "./areas.ts";
import { CoverSettingsFrame, CoverSettingsMenu } from "./cover_settings_menu.tsx";

/**
 * Synced, so closing the hint counts for the user's other devices too.
 */
const hasClosedMergeTutorial = createSetting<boolean>({
  key: "imageOcclusion.hasClosedMergeTutorial",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

interface CoverControlsProps {
  controller: DrawingCanvasController;
  zib: ZibObject;
}

/** What belongs to covers alone: their labels, which of them share a card, and whether that is asked. */
export function CoverControls({ controller, zib }: CoverControlsProps): ReactElement {
  const layer = useRef<HTMLDivElement>(null);
  // Hides the layer on the element itself, without waiting for a render. The layout effect further
  // down shows it again once the controls have been rendered at their new places.
  useSelectionUpdates(controller, () => layer.current && (layer.current.style.visibility = "hidden"));
  const isBusy = useReactive(() => controller.selectionMode.isBusy.get(), [controller], "isCoverMoving");
  const isClosed = hasClosedMergeTutorial.useHook();
  const hoveredId = useHoveredCover(controller);
  // Gives a function rather than a list, so that the check boxes, the menu and the canvas can ask
  // about any card by its id. It is made anew when the note changes.
  const disabled = useReactive(
    () => {
      const now = zib.reactOnUpdates() ?? zib;
      return (clozeId: string) => !now.isClozeIdEnabled(clozeId);
    },
    [zib],
    "disabledCovers",
  );

  const covers = controller.store.getItemsArray().filter(({ occlusionCard }) => occlusionCard);
  // Without dependencies this runs after each render, since both the covers and the state of their
  // cards may have changed. The whole set is passed each time, so a cover that is on again simply
  // drops out of it.
  useEffect(() => {
    const off = covers.filter(({ occlusionCard }) => disabled(occlusionCard!.cId));
    controller.showAsOff(new Set(off.map(({ _id }) => _id)));
  });
  // Runs before the browser paints, so the controls do not appear at their former places first.
  useLayoutEffect(() => {
    if (layer.current) layer.current.style.visibility = "";
  });

  const selectedIds = controller.store.getSelectedItemIds();
  // In the order of the store, not in the order in which they were selected. The first one gives
  // the current card, also when the selected covers belong to different cards.
  const selected = covers.filter(({ _id }) => selectedIds.includes(_id));
  const card = selected[0]?.occlusionCard?.cId;
  // With other items among them, the menu of the selection stands in the same place.
  const hasOnlyCovers = selected.length > 0 && selected.length === selectedIds.length;
  // Covers that share a card make the set smaller: cards a, a and b give 2 for 3 covers. Then the
  // user has evidently merged some, and the hint is not needed.
  const isMerged = new Set(covers.map(({ occlusionCard }) => occlusionCard!.cId)).size < covers.length;
  return (
    <>
      <div ref={layer} className="pointer-events-none absolute inset-0">
        {!isBusy &&
          covers.map((cover) => {
            // Goes by the card and not by the selection: selecting one cover of a merged card
            // shows the others of that card as checked too. Of the rest, only the one under the
            // pointer gets a check box.
            const isChecked = card !== undefined && cover.occlusionCard!.cId === card;
            if (!isChecked && cover._id !== hoveredId) return null;
            return <CoverCheckbox key={cover._id} {...{ controller, cover, card, isChecked }} />;
          })}
        {!isBusy && hasOnlyCovers && <CoverSettingsFrame {...{ controller, selected }} />}
        {!isBusy && hasOnlyCovers && <CoverMenu {...{ controller, zib, selected }} isOff={disabled(card!)} />}
      </div>
      {covers.length > 1 && !isMerged && !isClosed && <MergeHint />}
    </>
  );
}

/**
 * In pixels on the screen. The check box has its middle 16 pixels left of the cover, so this
 * reaches a little beyond it.
 */
const CHECKBOX_REACH = 34;

/** Its check box stands to the left, and the pointer on its way there is still on the cover. */
function useHoveredCover({ element, zoomModule, store }: DrawingCanvasController): string | undefined {
  const [id, setId] = useState<string>();
  useEffect(() => {
    // The parent also gets the moves over what lies beside the canvas in it, such as these
    // controls.
    const frame = element.parentElement!;
    const listeners = new AbortController();
    const { signal } = listeners;
    const follow = (event: PointerEvent) => {
      // While a button is held, something is being dragged or drawn, and the hovered cover stays
      // as it is.
      if (event.buttons !== 0) return;
      const { x, y } = zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
      // The store measures in the workspace, so the reach shrinks as the zoom grows: at zoom 2 it
      // is 17 units, still 34 pixels on the screen.
      const reach = CHECKBOX_REACH / zoomModule.zoomLevel;
      // A flat line from the pointer to the right. It meets a cover under the pointer as well as
      // one that begins shortly after it.
      const found = store.queryRect({ x, y, width: reach, height: 0 }).filter(({ occlusionCard }) => occlusionCard);
      // Of several covers on the line, the one that begins furthest left wins. With none, the id
      // becomes undefined and the check box goes.
      setId(found.sort((a, b) => a.x - b.x)[0]?._id);
    };
    frame.addEventListener("pointermove", follow, { signal });
    frame.addEventListener("pointerleave", () => setId(undefined), { signal });
    // Takes away both listeners at once.
    return () => listeners.abort();
  }, [element, zoomModule, store]);
  return id;
}

interface CoverCheckboxProps {
  controller: DrawingCanvasController;
  cover: DrawingItem;
  card: string | undefined;
  isChecked: boolean;
}

/** By cover, the card that it had before it was checked: it may have been practised for long. */
const formerCards = new Map<string, string>();

/** Covers that are checked together are one card. */
function CoverCheckbox({ controller, cover, card, isChecked }: CoverCheckboxProps): ReactElement {
  const { store, zoomModule } = controller;
  // The middle of the cover's left side, in the measure of the layer.
  const { canvasX, canvasY } = zoomModule.workspaceToCanvasPoint({ x: cover.x, y: cover.y + cover.height / 2 });
  const toggle = () => {
    const selected = store.getSelectedItemIds();
    if (isChecked) {
      // Whether another cover has this card. The cover itself is left out, or its own card would
      // always seem taken.
      const isOfOthers = (cId: string) =>
        store.getItemsArray().some(({ _id, occlusionCard }) => _id !== cover._id && occlusionCard?.cId === cId);
      const former = formerCards.get(cover._id);
      // Say B had card b and was checked into a. Unchecking gives it b again, and with it the
      // card's past. If another cover has b by now, or nothing was noted, B gets a new id, because
      // taking b would merge it with that cover.
      const own = former && !isOfOthers(former) ? former : generateId();
      // A cover that is alone on its card keeps it, and is only taken out of the selection.
      if (isOfOthers(cover.occlusionCard!.cId)) changeCards(controller, [cover], { cId: own });
      store.selectItems(selected.filter((id) => id !== cover._id));
    } else {
      // With no cover selected there is no card to join: the click then just selects this one, and
      // the next check box merges with it.
      if (card) {
        // Noted at each merge, so unchecking goes back to the card from just before the latest
        // one.
        formerCards.set(cover._id, cover.occlusionCard!.cId);
        changeCards(controller, [cover], { cId: card });
      }
      store.selectItems(card ? [...selected, cover._id] : [cover._id]);
    }
  };
  return (
    <span className="pointer-events-auto absolute -translate-1/2" style={{ left: canvasX - 16, top: canvasY }}>
      <Checkbox checked={isChecked} onChange={toggle} aria-label={translate("One card with the selected boxes")} />
    </span>
  );
}

/** One step for undo. */
function changeCards(
  { store, undoRedo }: DrawingCanvasController,
  covers: readonly DrawingItem[],
  changed: Partial<NonNullable<DrawingItem["occlusionCard"]>>,
): void {
  // Closes what came before, so that undo does not take back an earlier change along with this
  // one. The call at the end keeps later changes out in the same way.
  undoRedo.closeStep();
  // The other fields of each card are kept. A field passed as undefined is removed, which is how
  // labels and links are cleared.
  store.updateItems(
    covers.map(({ _id, occlusionCard }) => ({
      _id,
      occlusionCard: withoutUndefined({ ...occlusionCard!, ...changed }),
    })),
  );
  undoRedo.closeStep();
}

interface CoverMenuProps extends CoverControlsProps {
  selected: readonly DrawingItem[];
  isOff: boolean;
}

function CoverMenu({ controller, zib, selected, isOff }: CoverMenuProps): ReactElement {
  const menu = useRef<HTMLDivElement>(null);
  // Runs after each render, because the selection that the menu stands at may have moved or
  // changed.
  useLayoutEffect(() => placeMenu(menu.current!, controller));
  // Labels and the link belong to a single cover, so they are read from and written to the first
  // one. The settings menu and the switch take the whole selection.
  const [first] = selected;
  const ask = async (field: "label" | "frontLabel", label: string, description: string) => {
    const text = await askForText({
      anchor: menu.current!.getBoundingClientRect(),
      label,
      description,
      before: textOfLabel(first!.occlusionCard![field]),
    });
    // Undefined leaves the label as it was. An empty text is an answer and removes the label.
    if (text !== undefined) changeCards(controller, [first!], { [field]: text || undefined });
    // Gives the keys back to the canvas after the question. Without preventScroll the browser
    // might scroll the canvas into view.
    controller.element.focus({ preventScroll: true });
  };
  // Takes the lower left corner of the button as a rectangle without size, so the question opens
  // from that point.
  const link = async ({ left: x, bottom: y }: DOMRect) => {
    const linkedZibId = await askForNote(translate("Link to a note"), new DOMRect(x, y), {
      knowledgeBaseId: zib.owner,
      searchContextZibId: zib._id,
      create: (name) => asyncGetOrCreateZibWithKey([name], zib.parent ?? undefined, zib.owner),
    });
    // Without a chosen note the present link stays.
    if (linkedZibId) changeCards(controller, [first!], { linkedZibId });
    controller.element.focus({ preventScroll: true });
  };
  const linkTo = async (button: Element) => {
    const { linkedZibId } = first!.occlusionCard!;
    // Measured before the wait, while the button surely stands where it was clicked.
    const place = button.getBoundingClientRect();
    const linked = await getZibCollection(zib.owner).findOneAsync(linkedZibId);
    // Covers without a link and those whose note is not found go straight to choosing one. The
    // menu is for a link that leads somewhere.
    if (!linked) return link(place);
    showMenu(button, [
      { label: translate("Open the note"), action: () => void linked.zoomIntoZib() },
      { label: translate("Link to another note…"), action: () => void link(place) },
      {
        label: translate("Remove link"),
        action: () => changeCards(controller, [first!], { linkedZibId: undefined }),
      },
    ]);
  };
  const enable = async (isEnabled: boolean) => {
    // A card cannot be asked while its whole note is off, so turning on first asks about the note
    // and stops if that stays off. Turning off needs no question.
    if (isEnabled && !(await zib.askToEnableEntireZib()).entireZibIsEnabled) return;
    // Merged covers share an id, and the set keeps it from being written twice.
    const cIds = new Set(selected.map(({ occlusionCard }) => occlusionCard!.cId));
    // Only cards that really change, so that undo restores a mixed selection. With a on and b off,
    // turning on changes b alone, and undo turns off b and leaves a on.
    const changed = [...cIds].filter((cId) => zib.isClozeIdEnabled(cId) !== isEnabled);
    const set = (isOn: boolean) =>
      writeGuarantee("enableCovers", async () => {
        // One after the other, all within the same write guarantee.
        for (const cId of changed) await zib.setClozeIdEnabled(cId, isOn);
      });
    // The step for undo is added only after the writing is done. If that fails, none is left
    // behind that would take back what never happened.
    await set(isEnabled);
    // The keys are on the canvas: its undo would take away the covers instead.
    controller.undoRedo.addForeignStep({ undo: () => set(!isEnabled), redo: () => set(isEnabled) });
  };
  const look = "h-[30px] rounded-sm px-2 zq-clr-content-secondary hover:zq-clr-background-tertiary";
  return (
    <div
      ref={menu}
      data-test="Cover Menu"
      className="pointer-events-auto absolute z-10 flex animate-appear items-center gap-1 whitespace-nowrap rounded-md p-1 text-ui shadow-50 zq-clr-background-elevated"
    >
      <button
        type="button"
        className={look}
        onClick={() =>
          void ask("frontLabel", translate("Front label"), translate("It shows on the box while you are asked."))
        }
      >
        {translate("Front label")}
      </button>
      <button
        type="button"
        className={look}
        onClick={() => void ask("label", translate("Back label"), translate("It shows there with the answer."))}
      >
        {translate("Back label")}
      </button>
      <IconButton
        icon={LinkV2Icon}
        label={translate("Link to a note")}
        isActive={!!first!.occlusionCard!.linkedZibId}
        tooltipPlacement="top"
        onClick={({ currentTarget }) => void linkTo(currentTarget)}
      />
      <CoverSettingsMenu {...{ controller, zib, selected }} />
      <span className="mx-1 h-5 border-l" />
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is in it */}
      <label className="flex items-center gap-2 pr-2 pl-1 zq-clr-content-secondary">
        {translate("Card")}
        <Switch checked={!isOff} onChange={(isOn) => void enable(isOn)} aria-label={translate("Card")} />
      </label>
    </div>
  );
}

export function ZoomButtons({ controller: { zoomModule } }: { controller: DrawingCanvasController }): ReactElement {
  // The shortcuts are only shown in the tooltips. No key is bound here.
  const buttons = [
    { label: translate("Zoom in"), shortcut: "Mod++", Icon: ZoomInButtonIcon, run: () => zoomModule.zoomIn() },
    { label: translate("Zoom out"), shortcut: "Mod+-", Icon: ZoomOutButtonIcon, run: () => zoomModule.zoomOut() },
  ];
  return (
    <div className="absolute top-4 right-2 flex flex-col gap-0.5 rounded-md p-1 shadow-50 zq-clr-background-elevated">
      {buttons.map(({ label, shortcut, Icon, run }) => (
        <Tooltip key={label} {...{ label, shortcut }} placement="left">
          <button
            type="button"
            aria-label={label}
            onClick={run}
            className="grid size-[30px] place-items-center rounded-sm zq-clr-content-secondary hover:zq-clr-background-tertiary"
          >
            <Icon size={16} />
          </button>
        </Tooltip>
      ))}
    </div>
  );
}

/**
 * Closing it writes the setting, which the controls read through its hook, so they stop showing
 * the hint and no state is needed here. The write is kept out of undo: otherwise undoing could
 * bring the hint back instead of changing the drawing.
 */
function MergeHint(): ReactElement {
  return (
    <div className="absolute bottom-20 left-1/2 flex -translate-x-1/2 animate-appear items-center gap-2 whitespace-nowrap rounded-md py-2 pr-2 pl-3 text-ui shadow-50 zq-clr-background-elevated">
      <MergeIcon size={16} />
      {translate("Check two boxes to merge them into a single card.")}
      <button
        type="button"
        aria-label={translate("Close")}
        onClick={() => void hasClosedMergeTutorial.set(true, NOT_FOR_UNDO)}
        className="ml-2 grid size-6 place-items-center rounded-sm zq-clr-content-secondary hover:zq-clr-background-tertiary"
      >
        <CloseIcon size={16} />
      </button>
    </div>
  );
}
