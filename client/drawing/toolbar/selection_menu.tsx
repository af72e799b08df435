/*
 * Shows a floating menu for the selected items, with controls that depend on their kinds: text
 * formatting, or colour, kind of pen and size. Reactive state decides whether it is there at all,
 * and the selection actions supply the items and carry out the changes. Changes of the selection
 * hide the element by hand, and `placeMenu` positions and shows it again after a render.
 */
import { type ReactElement, useEffect, useLayoutEffect, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { StrokeConfigTable } from "../ink/stroke_config.ts";
import { getColorToUse, MARKER_COLOURS, PEN_COLOURS } from "../items/colours.ts";
import { type DrawingItem, isMarker, isSquiggleItem } from "../items/drawing_item.ts";
import { selectsNothing } from "../tools/canvas_tool.ts";
import { SHAPE_THICKNESS_PRESETS } from "../tools/selection_actions.ts";
import { selectionMenuEntries } from "./canvas_menus.ts";
import { useIsInkDark } from "./ink_theme.ts";
import { placeMenu } from "./place_menu.ts";
import { TextFormat } from "./text_format.tsx";
import { ColourChoice, penKinds, Segments } from "./tool_panels.tsx";
import { useSelectionUpdates } from "./use_selection_updates.ts";

/** In a narrow pane it breaks into rows beside the tools. */
const MENU_LOOK =
  "absolute z-10 flex w-max max-w-[calc(100%-62px)] animate-appear flex-wrap items-center gap-1 rounded-md p-1 text-ui shadow-50 zq-clr-background-elevated";

/** What can be changed about the selected items, above them or below. It is away while they move. */
export function SelectionMenu({ controller }: { controller: DrawingCanvasController }): ReactElement | null {
  // Both forms of the menu below use this ref, so hiding and placing work the same for either.
  const menu = useRef<HTMLDivElement>(null);
  const [isColourOpen, setColourOpen] = useState(false);
  const { store, selectionMode, textEditing, selectionActions: actions } = controller;
  // A busy selection hides the menu in any case. The mode counts just while no text is being
  // edited: writing keeps the text menu open even in a mode that selects nothing.
  const { isAway, isWriting } = useReactive(
    () => {
      const isWriting = textEditing.editedId.get() !== undefined;
      const mode = controller.getCurrentMode();
      // What is marked in a PDF has a menu of its own.
      const isAway = selectionMode.isBusy.get() || (!isWriting && (selectsNothing(mode) || mode === "pdf_area"));
      return { isAway, isWriting };
    },
    [controller],
    "selectionMenu",
  );

  // Takes effect without waiting for a render, so the menu isn't seen at a place that no longer
  // fits. `placeMenu` clears the style again.
  useSelectionUpdates(controller, () => menu.current && (menu.current.style.visibility = "hidden"));
  // The open palette belongs to the items it was opened for, so another selection closes it.
  useEffect(() => store.selectionChanges.addListener(() => setColourOpen(false)), [store]);

  const { items } = actions;
  // Without a dependency list it runs after each render, because the controls shown decide the
  // menu's size and that decides its place. As a layout effect it does so before the browser
  // paints.
  useLayoutEffect(() => {
    if (menu.current) placeMenu(menu.current, controller);
  });
  // Covers have a menu of their own.
  if (isAway || items.every(({ occlusionCard }) => occlusionCard)) return null;

  // The selection isn't empty here: `every` is true for an empty list, so the return above has
  // already caught that case.
  const hasOnlyTexts = items.every(({ type }) => type === "text" || type === "mindmap");
  if (isWriting || hasOnlyTexts) {
    return (
      <div ref={menu} data-test="Text Menu" className={MENU_LOOK}>
        <TextFormat controller={controller} />
        {!isWriting && <MoreButton controller={controller} />}
      </div>
    );
  }
  // Just the freehand strokes. Comparing their number with that of all items tells whether
  // anything else is selected.
  const strokes = items.filter(isSquiggleItem);
  // One marker or one shape among the strokes is enough to take the kinds of pen away. When this
  // is true there is at least one stroke, which is why `strokes[0]` can be read below.
  const isOnlyInk = strokes.length === items.length && !strokes.some(isMarker);
  const coloured = items.filter((item) => "color" in item);
  // Markers have a palette of their own, offered when nothing else with a colour is selected. For
  // a marker and a pen stroke together this is false, so the pen's colour is shown beside the pen
  // palette. With no coloured item it is true, but then no colour is found and neither colour nor
  // size appears.
  const hasOnlyMarkers = coloured.every(isMarker);
  // The first one that the choice can change.
  const colour = coloured.find((item) => isMarker(item) === hasOnlyMarkers);
  return (
    <div ref={menu} data-test="Selection Menu" className={MENU_LOOK}>
      {colour && "color" in colour && (
        <ColourButton color={colour.color} isOpen={isColourOpen} onClick={() => setColourOpen(!isColourOpen)} />
      )}
      {isOnlyInk && (
        <div className="w-36">
          <Segments
            label={translate("Kind of pen")}
            value={strokes[0]!.strokeType}
            onSelect={(strokeType) => actions.setStrokeType(strokeType)}
            options={penKinds()}
          />
        </div>
      )}
      {colour && (
        <div className="w-36">
          <Segments
            label={translate("Size")}
            value={sizeOf(colour)}
            onSelect={(size) => actions.setSize(size as 0 | 1 | 2)}
            options={[translate("Small"), translate("Medium"), translate("Large")].map((label, value) => ({
              value,
              label,
              glyph: <path d="M6 10h24" strokeWidth={[1.25, 3, 6][value]} />,
            }))}
          />
        </div>
      )}
      <MoreButton controller={controller} />
      {isColourOpen && colour && "color" in colour && (
        <div className="absolute left-0 top-full mt-1 w-44 animate-appear rounded-md p-3 shadow-50 zq-clr-background-elevated">
          <ColourChoice
            colours={hasOnlyMarkers ? MARKER_COLOURS : PEN_COLOURS}
            value={colour.color}
            onSelect={(color) => actions.setColor(color)}
          />
        </div>
      )}
    </div>
  );
}

/**
 * The entries are built on the click, so they fit what is selected at that moment.
 */
function MoreButton({ controller }: { controller: DrawingCanvasController }): ReactElement {
  return (
    <IconButton
      icon={SidebarMoreIcon}
      label={translate("More")}
      onClick={({ currentTarget }) => showMenu(currentTarget, selectionMenuEntries(controller))}
    />
  );
}

/**
 * Gives the place of the item's thickness among its presets, which is the value of the size
 * choice: 0, 1 or 2 for small, medium and large. An item without thickness, or with one that isn't
 * a preset, gives -1, which matches none of the three.
 */
function sizeOf(item: DrawingItem): number {
  if (!("thickness" in item)) return -1;
  // Strokes have presets for each stroke type, so the same thickness can be a different size for
  // another kind of pen.
  const presets: readonly number[] = isSquiggleItem(item)
    ? StrokeConfigTable[item.strokeType].thicknessPresets
    : SHAPE_THICKNESS_PRESETS;
  return presets.indexOf(item.thickness);
}

/**
 * The dot is painted with the colour as it looks on the canvas's ground, which need not follow the
 * theme of the menu around it.
 */
function ColourButton({ color, isOpen, onClick }: { color: string | number; isOpen: boolean; onClick(): void }) {
  const isDark = useIsInkDark();
  return (
    <Tooltip label={translate("Color")}>
      <button
        type="button"
        aria-label={translate("Color")}
        aria-expanded={isOpen}
        className="grid size-[30px] place-items-center rounded-sm hover:zq-clr-background-tertiary"
        onClick={onClick}
      >
        <span className="size-[18px] rounded-full" style={{ background: getColorToUse(color, isDark) }} />
      </button>
    </Tooltip>
  );
}
