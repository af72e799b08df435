/*
 * Keeps what was chosen for each drawing tool, at once in memory and half a second later in a
 * local setting. A read lays the chosen fields over the defaults, so only what was chosen needs
 * storing. `setToolSettings` puts a change into `chosen`, which readers see, and into `changed`,
 * which waits for the next write. The timer, `unwrittenWork` and `dispose` can each bring that
 * write about.
 */
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { StrokeConfigTable } from "../ink/stroke_config.ts";
import { type Dashing, StrokeType } from "../items/drawing_item.ts";

export interface StrokeSize {
  thickness: number;
  dashing: Dashing;
}

export interface PenSettings {
  color: string | number;
  strokeType: StrokeType;
  /** Small, medium and large. */
  strokeConfigs: readonly StrokeSize[];
  /**
   * An index into `strokeConfigs`. `chosenSizeOf` takes the first size when nothing lies at it.
   */
  selectedStrokeIndex: number;
  snapToShapeEnabled: boolean;
  /** Of the ball pen, while another pen draws that knows only solid lines. */
  ballPenDashings?: readonly Dashing[];
}

export interface EraserSettings {
  type: "precision" | "stroke";
  /** In pixels of the screen. */
  radius: number;
  erasePen: boolean;
  eraseHighlighter: boolean;
  eraseTape: boolean;
  eraseOcclusions: boolean;
  eraseShapes: boolean;
  eraseArrows: boolean;
  eraseImages: boolean;
  eraseTextBoxes: boolean;
  eraseDocuments: boolean;
}

/**
 * The names become a type of their own, and `ToolSettings` wants a flag for each. A name added
 * here needs a default below too, or the types no longer fit.
 */
export const selectionFilters = [
  "selectPenSquiggles",
  "selectHighlighter",
  "selectTape",
  "selectOcclusions",
  "selectShapes",
  "selectStickyNotes",
  "selectArrows",
  "selectImages",
  "selectTextBoxes",
] as const;
export type SelectionFilter = (typeof selectionFilters)[number];

export interface ToolSettings {
  pen: PenSettings;
  highlight: PenSettings;
  occlusion_tape: PenSettings;
  eraser: EraserSettings;
  shape: { shape: string; color: string | number; thickness: number };
  arrow: {
    color: string | number;
    arrowType: "single" | "double" | "line";
    shape: "straight" | "curve" | "corner";
    thickness: number;
  };
  /** The colour is one of those for words. Without it they are black, or white on a dark page. */
  text: { fontSize: number; color?: number };
  selection: { shape: "box" | "lasso" } & Record<SelectionFilter, boolean>;
}

/**
 * One size for each preset thickness, in the order of the table, since sizes are found by their
 * index.
 */
export const sizesOf = (strokeType: StrokeType): StrokeSize[] =>
  StrokeConfigTable[strokeType].thicknessPresets.map((thickness) => ({ thickness, dashing: "solid" }));

/** Another pen has sizes of its own; the ball pen finds its dashes again. */
export function penOfKind(pen: PenSettings, strokeType: StrokeType): Partial<PenSettings> {
  // Without this, choosing the same pen again would put the presets in place of its own sizes and
  // dashes.
  if (strokeType === pen.strokeType) return {};
  const isBallPen = pen.strokeType === StrokeType.BALL_PEN;
  // Leaving the ball pen notes its dashes by position; going between two other pens passes the
  // note on. Dashed, solid, solid becomes three solid sizes in a brush pen, and the first is
  // dashed again on return. The thicknesses come from the presets each time.
  const ballPenDashings = isBallPen ? pen.strokeConfigs.map(({ dashing }) => dashing) : pen.ballPenDashings;
  const strokeConfigs = sizesOf(strokeType).map((size, i) => ({
    ...size,
    dashing: (strokeType === StrokeType.BALL_PEN && ballPenDashings?.[i]) || size.dashing,
  }));
  // Colour and selected index are left out, so they stay as they were when this is laid over the
  // pen.
  return { strokeType, strokeConfigs, ballPenDashings };
}

/**
 * Index 1 is the medium size.
 */
const penOf = (strokeType: StrokeType, color: number): PenSettings => ({
  color,
  strokeType,
  strokeConfigs: sizesOf(strokeType),
  selectedStrokeIndex: 1,
  snapToShapeEnabled: true,
});

/**
 * These also stand in for fields that the stored settings lack.
 */
const defaults: ToolSettings = {
  pen: penOf(StrokeType.BALL_PEN, 0),
  highlight: penOf(StrokeType.DEFAULT_HIGHLIGHTER, 10),
  occlusion_tape: penOf(StrokeType.DEFAULT_OCCLUSION_TAPE, 12),
  eraser: {
    type: "stroke",
    radius: 8,
    erasePen: true,
    eraseHighlighter: true,
    eraseTape: true,
    eraseOcclusions: true,
    eraseShapes: true,
    eraseArrows: true,
    eraseImages: true,
    eraseTextBoxes: true,
    eraseDocuments: true,
  },
  shape: { shape: "rect", color: 0, thickness: 2 },
  arrow: { color: 0, arrowType: "single", shape: "straight", thickness: 2 },
  text: { fontSize: 18 },
  selection: {
    shape: "box",
    selectPenSquiggles: true,
    selectHighlighter: true,
    selectTape: true,
    selectOcclusions: true,
    selectShapes: true,
    selectStickyNotes: true,
    selectArrows: true,
    selectImages: true,
    selectTextBoxes: true,
  },
};

/**
 * A tool may be missing, and so may fields of a tool that is there.
 */
type StoredSettings = { [Tool in keyof ToolSettings]?: Partial<ToolSettings[Tool]> };

/** On this device: a tablet with a pen and a laptop want other tools. */
const storedSettings = createSetting<StoredSettings>({
  key: "drawingToolSettings",
  syncType: SettingSyncType.Local,
  defaultValue: {},
});

/** How each tool draws. The next canvas begins with what was chosen last. */
export class ToolSettingsManager {
  /**
   * Tells which tool was changed, after the new value can be read.
   */
  readonly changes = new EventHub<keyof ToolSettings>("ToolSettingsManager.changes");
  /**
   * Filled once and not tied to the stored value afterwards, so a choice made in another canvas
   * doesn't change the tools of this one. Each change makes a new object, which `Object.is` tells
   * from the old.
   */
  private readonly chosen = new ReactiveVar<StoredSettings>(storedSettings.getNonReactive(), Object.is, "toolSettings");
  /** Here, since they were written. Another canvas may have another pen by now. */
  private changed: StoredSettings = {};
  /**
   * Each change starts the wait again, so a quick series is written once, 500 ms after the last.
   */
  private readonly writeTimer = new NamedTimer("drawing-tool-settings", () => void this.write(), 500);
  /**
   * Work is pending just while the timer runs. Writing early stops the timer first, or a second
   * write with nothing new would follow.
   */
  private readonly forgetWork = unwrittenWork.add({
    has: () => this.writeTimer.isRunning,
    write: () => {
      this.writeTimer.cancel();
      return this.write();
    },
  });

  /** Reactive. */
  getToolSettings<Tool extends keyof ToolSettings>(tool: Tool): ToolSettings[Tool] {
    return { ...defaults[tool], ...this.chosen.get()[tool] };
  }

  setToolSettings<Tool extends keyof ToolSettings>(tool: Tool, changed: Partial<ToolSettings[Tool]>): void {
    // The same fields go to both: `chosen` gathers everything for reading, `changed` only what is
    // still to be written.
    this.chosen.set(withSettings(this.chosen.getNonReactive(), { [tool]: changed }));
    this.changed = withSettings(this.changed, { [tool]: changed });
    this.writeTimer.startOrRestart();
    this.changes.dispatchEvent(tool);
  }

  dispose(): void {
    // Asked before the timer is cancelled, since a change that still waits would otherwise be
    // lost.
    if (this.writeTimer.isRunning) void this.write();
    this.writeTimer.cancel();
    this.forgetWork();
  }

  private async write(): Promise<void> {
    // Taken out before the wait, so what is set during the write goes with the next one. Only
    // these fields are merged into what is stored by then, which keeps the fields that another
    // canvas wrote meanwhile.
    const { changed } = this;
    this.changed = {};
    await storedSettings.set((stored) => withSettings(stored, changed), NOT_FOR_UNDO);
  }
}

const withSettings = (settings: StoredSettings, changed: StoredSettings): StoredSettings => {
  // Fields are merged tool by tool, one level deep: `{ pen: { color: 1, strokeType } }` with `{
  // pen: { color: 2 } }` keeps the `strokeType`. A list such as `strokeConfigs` is replaced whole.
  const fieldsOf = ([tool, fields]: [string, object]) => [tool, { ...settings[tool as keyof ToolSettings], ...fields }];
  return { ...settings, ...Object.fromEntries(Object.entries(changed).map(fieldsOf)) };
};

export const chosenSizeOf = ({ strokeConfigs, selectedStrokeIndex }: PenSettings): StrokeSize =>
  strokeConfigs[selectedStrokeIndex] ?? strokeConfigs[0]!;
