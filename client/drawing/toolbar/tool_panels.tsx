/*
 * Renders the settings of the chosen drawing tool, with ToolSettingsPanel picking the panel by the
 * tool's name. The panels hold no state: they read the current settings reactively from the
 * settings manager, and their controls send back partial changes, which come round again as new
 * settings. The switch for outlined covers differs, as it works on a setting of its own. Names of
 * tools and keys of settings are not the same everywhere: "erase" uses "eraser" and "select" uses
 * "selection". Small shared controls such as Segments and SwitchRow get a value and a callback and
 * know nothing of the manager.
 */
import type { ReactElement, ReactNode } from "react";
import { ColorRow } from "#client/editor/menus/selected_text_menu.tsx";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { Slider } from "#client/ui/controls/slider.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { showBoxesInEditorAsOutline } from "../drawing_settings.ts";
import { StrokeConfigTable } from "../ink/stroke_config.ts";
import { getColorToUse, inkColours, MARKER_COLOURS, PEN_COLOURS } from "../items/colours.ts";
import { type Dashing, StrokeType } from "../items/drawing_item.ts";
import { type ShapeName, shapeNames } from "../items/shape_paths.ts";
import type { ToolName } from "../tools/canvas_tool.ts";
import { SHAPE_THICKNESS_PRESETS } from "../tools/selection_actions.ts";
import {
  chosenSizeOf,
  type EraserSettings,
  penOfKind,
  type SelectionFilter,
  type StrokeSize,
  selectionFilters,
  type ToolSettings,
  type ToolSettingsManager,
} from "../tools/tool_settings.ts";
import { useIsInkDark } from "./ink_theme.ts";

interface PanelProps {
  controller: DrawingCanvasController;
  tool: ToolName;
}

/**
 * Has to agree with the branches of ToolSettingsPanel. A tool listed here without a branch there
 * would have an empty panel, and one with just a branch would be reported as having no settings.
 * "crop" and "mindmap" are in neither.
 */
const toolsWithSettings: readonly ToolName[] = [
  "pen",
  "highlight",
  "occlusion_tape",
  "occlusion_box",
  "erase",
  "select",
  "text",
  "shape",
  "arrow",
];
export const hasToolSettings = (tool: ToolName): boolean => toolsWithSettings.includes(tool);

/**
 * The pen, the highlighter and the tape share one panel, which leaves out what does not apply to
 * them. A tool without a branch gives null.
 */
export function ToolSettingsPanel({ controller, tool }: PanelProps): ReactElement | null {
  const settings = controller.toolSettingsManager;
  if (tool === "pen" || tool === "highlight" || tool === "occlusion_tape") return <PenPanel {...{ settings, tool }} />;
  if (tool === "occlusion_box") return <CoverOutlineSwitch />;
  if (tool === "erase") return <EraserPanel settings={settings} />;
  if (tool === "select") return <SelectionPanel settings={settings} />;
  if (tool === "text") return <TextPanel settings={settings} />;
  if (tool === "shape") return <ShapePanel settings={settings} />;
  if (tool === "arrow") return <ArrowPanel settings={settings} />;
  return null;
}

/**
 * Pairs the current settings of a tool with a function that changes them. The type parameter ties
 * the two together, so a panel can pass only fields of its own tool, and because the change is
 * partial a control names just the fields it alters.
 */
function useToolSettings<Tool extends keyof ToolSettings>(
  settings: ToolSettingsManager,
  tool: Tool,
): [ToolSettings[Tool], (changed: Partial<ToolSettings[Tool]>) => void] {
  // The tool has to be a dependency: going from pen to highlighter, React can keep the same
  // PenPanel, which would otherwise go on reading the settings of the pen.
  const current = useReactive(() => settings.getToolSettings(tool), [settings, tool], "toolSettings");
  return [current, (changed) => settings.setToolSettings(tool, changed)];
}

interface SettingsProps {
  settings: ToolSettingsManager;
}

/**
 * Kinds of pen are offered for "pen" alone. The tape gets neither colours nor snapping to shapes,
 * while size and thickness are there for all three tools.
 */
function PenPanel({ settings, tool }: SettingsProps & { tool: "pen" | "highlight" | "occlusion_tape" }) {
  const [pen, change] = useToolSettings(settings, tool);
  // The range of the slider, and whether dashes are offered, depend on the kind of stroke, so
  // choosing another kind of pen can change both.
  const { strokeSizeMinInMM, strokeSizeMaxInMM, isSolidOnly } = StrokeConfigTable[pen.strokeType];
  const size = chosenSizeOf(pen);
  // Alters the chosen size and keeps the others. strokeConfigs is one field of the settings, so
  // the whole list is sent: with selectedStrokeIndex 1 and a thickness of 2, the first and third
  // entries go back as they were, and the second gets the new thickness but keeps its dashing.
  const changeSize = (changed: Partial<StrokeSize>) =>
    change({
      strokeConfigs: pen.strokeConfigs.map((each, i) =>
        i === pen.selectedStrokeIndex ? { ...each, ...changed } : each,
      ),
    });
  // The three sizes are told apart by index: 0, 1 and 2 are the values of selectedStrokeIndex and
  // also pick the width of the line in the glyph. Those widths belong to the picture alone; the
  // thickness in millimetres comes from the chosen size and is set with the slider.
  return (
    <div className="flex flex-col gap-3 text-ui">
      {tool === "pen" && (
        <Segments
          label={translate("Kind of pen")}
          value={pen.strokeType}
          onSelect={(strokeType) => change(penOfKind(pen, strokeType))}
          options={penKinds()}
        />
      )}
      {tool !== "occlusion_tape" && (
        <ColourChoice
          colours={tool === "pen" ? PEN_COLOURS : MARKER_COLOURS}
          value={pen.color}
          onSelect={(color) => change({ color })}
        />
      )}
      <hr className="border-0 border-t" />
      <Segments
        label={translate("Size")}
        value={pen.selectedStrokeIndex}
        onSelect={(selectedStrokeIndex) => change({ selectedStrokeIndex })}
        options={[translate("Small"), translate("Medium"), translate("Large")].map((label, value) => ({
          value,
          label,
          glyph: <path d="M6 10h24" strokeWidth={[1.25, 3, 6][value]} />,
        }))}
      />
      <div>
        <div className="flex justify-between">
          {translate("Thickness")}
          <span className="text-sm zq-clr-content-tertiary">{formatMM(size.thickness)}</span>
        </div>
        <Slider
          min={strokeSizeMinInMM}
          max={strokeSizeMaxInMM}
          step={0.1}
          value={size.thickness}
          onChange={(thickness) => changeSize({ thickness })}
          className="my-1.5 w-full!"
          aria-label={translate("Thickness")}
          data-test="Pen Thickness Slider"
        />
      </div>
      {!isSolidOnly && (
        <Segments<Dashing>
          label={translate("Line")}
          value={size.dashing}
          onSelect={(dashing) => changeSize({ dashing })}
          options={[
            { value: "solid", label: translate("Solid"), glyph: <path d="M6 10h24" /> },
            { value: "dashed", label: translate("Dashed"), glyph: <path d="M6 10h5m4.5 0h5m4.5 0h5" /> },
            { value: "dotted", label: translate("Dotted"), glyph: <path d="M6 10h.1m6 0h.1m6 0h.1m6 0h.1" /> },
          ]}
        />
      )}
      {tool !== "occlusion_tape" && <hr className="border-0 border-t" />}
      {tool !== "occlusion_tape" && (
        <SwitchRow
          label={translate("Snap to shape")}
          title={translate("Hold the pen still after a shape")}
          isOn={pen.snapToShapeEnabled}
          onChange={(snapToShapeEnabled) => change({ snapToShapeEnabled })}
        />
      )}
    </div>
  );
}

/** Small print can be read below them then. */
function CoverOutlineSwitch(): ReactElement {
  // This setting is not part of the tool settings, so it brings its own hook and setter instead of
  // going through useToolSettings. The switch does not wait for the write to finish.
  const isOn = showBoxesInEditorAsOutline.useHook();
  return (
    <div className="text-ui">
      <SwitchRow
        label={translate("Only outlines")}
        title={translate("Covers hide nothing while you edit")}
        isOn={isOn}
        onChange={(next) => void showBoxesInEditorAsOutline.set(next, NOT_FOR_UNDO)}
      />
    </div>
  );
}

/**
 * Rounds to one decimal, in step with the slider's 0.1, and follows the locale of the browser. A
 * floating point value such as 0.30000000000000004 is shown as 0.3, and 2 stays 2 without a
 * trailing zero.
 */
const formatMM = (value: number) => `${value.toLocaleString(undefined, { maximumFractionDigits: 1 })} mm`;

/**
 * The settings of the eraser that are switches, found by taking out the two that are not. A field
 * added to EraserSettings counts as a filter here until it is excluded as well.
 */
type Filter = Exclude<keyof EraserSettings, "type" | "radius">;

/**
 * A function, so that translate runs at each call and not once when the module loads. The dot, the
 * presets and the switches all go through this list, and the compiler does not check that it is
 * complete: a filter left out of it would have no switch, and neither the dot nor the presets
 * would take notice of it.
 */
const filters = (): [Filter, string][] => [
  ["erasePen", translate("Pen")],
  ["eraseHighlighter", translate("Highlighter")],
  ["eraseTape", translate("Tape")],
  ["eraseOcclusions", translate("Covers")],
  ["eraseShapes", translate("Shapes")],
  ["eraseArrows", translate("Arrows")],
  ["eraseImages", translate("Images")],
  ["eraseTextBoxes", translate("Text")],
  ["eraseDocuments", translate("Documents")],
];

/** On the button of the eraser, while its filters spare something. */
export function EraserDot({ controller }: { controller: DrawingCanvasController }): ReactElement | null {
  // True as soon as one filter is off. With everything on but eraseImages, the dot shows.
  const spares = useReactive(
    () => {
      const eraser = controller.toolSettingsManager.getToolSettings("eraser");
      return filters().some(([filter]) => !eraser[filter]);
    },
    [controller],
    "eraserDot",
  );
  if (!spares) return null;
  return (
    <span
      title={translate("Some things are not erased")}
      className="pointer-events-none absolute top-1 right-1 size-1.5 rounded-full bg-(--content-accent)"
    />
  );
}

/**
 * Compares each filter with what it would be if only the pen were erased: true for erasePen, false
 * for the others. With pen and tape both on, eraseTape is true where false is expected, so the
 * answer is false.
 */
const isOnlyPen = (eraser: EraserSettings) => filters().every(([filter]) => eraser[filter] === (filter === "erasePen"));

/**
 * The two presets and the single switches work on the same fields. A preset writes all nine
 * filters in one change, and a switch writes one, after which the pressed preset is worked out
 * again.
 */
function EraserPanel({ settings }: SettingsProps): ReactElement {
  const [eraser, change] = useToolSettings(settings, "eraser");
  // When the filters fit neither preset, say with pen and tape on, the value is an empty string.
  // It equals no option, so neither button looks pressed. Choosing "pen" sets erasePen to true and
  // the rest to false, whatever they were before.
  return (
    <div className="flex flex-col gap-3 text-ui">
      <Segments
        label={translate("Kind of eraser")}
        value={eraser.type}
        onSelect={(type) => change({ type })}
        options={[
          { value: "stroke", label: translate("Stroke Eraser"), text: translate("Stroke") },
          { value: "precision", label: translate("Precision Eraser"), text: translate("Precise") },
        ]}
      />
      <div>
        <div className="flex justify-between">{translate("Eraser radius")}</div>
        <Slider
          min={2}
          max={40}
          value={eraser.radius}
          onChange={(radius) => change({ radius })}
          className="my-1.5 w-full!"
          aria-label={translate("Eraser radius")}
        />
      </div>
      <hr className="border-0 border-t" />
      <Segments
        label={translate("What it erases")}
        value={filters().every(([filter]) => eraser[filter]) ? "all" : isOnlyPen(eraser) ? "pen" : ""}
        onSelect={(what) =>
          change(Object.fromEntries(filters().map(([filter]) => [filter, what === "all" || filter === "erasePen"])))
        }
        options={[
          { value: "all", label: translate("Everything"), text: translate("All") },
          { value: "pen", label: translate("Only pen strokes"), text: translate("Only pen") },
        ]}
      />
      {filters().map(([filter, label]) => (
        <SwitchRow key={filter} label={label} isOn={eraser[filter]} onChange={(isOn) => change({ [filter]: isOn })} />
      ))}
    </div>
  );
}

/**
 * The Record type asks for a label for each SelectionFilter, so a new filter does not compile
 * without one. The order of the switches comes from selectionFilters and not from here.
 */
const selectionFilterLabels = (): Record<SelectionFilter, string> => ({
  selectPenSquiggles: translate("Pen"),
  selectHighlighter: translate("Highlighter"),
  selectTape: translate("Tape"),
  selectOcclusions: translate("Covers of cards"),
  selectShapes: translate("Shapes"),
  selectStickyNotes: translate("Sticky notes"),
  selectArrows: translate("Arrows"),
  selectImages: translate("Images"),
  selectTextBoxes: translate("Text"),
});

/**
 * The way to select and the filters are fields of the same settings. Each control sends one field,
 * so going from box to lasso leaves the filters as they are.
 */
function SelectionPanel({ settings }: SettingsProps): ReactElement {
  const [selection, change] = useToolSettings(settings, "selection");
  const labels = selectionFilterLabels();
  return (
    <div className="flex flex-col gap-3 text-ui">
      <Segments
        label={translate("Way to select")}
        value={selection.shape}
        onSelect={(shape) => change({ shape })}
        options={[
          { value: "box", label: translate("Box"), text: translate("Box") },
          { value: "lasso", label: translate("Lasso"), text: translate("Lasso") },
        ]}
      />
      <hr className="border-0 border-t" />
      {selectionFilters.map((filter) => (
        <SwitchRow
          key={filter}
          label={labels[filter]}
          isOn={selection[filter]}
          onChange={(isOn) => change({ [filter]: isOn })}
        />
      ))}
    </div>
  );
}

/**
 * A font size that is not in this list, such as 20, leaves no button pressed; the setting itself
 * is untouched until somebody chooses one.
 */
const FONT_SIZES = [14, 18, 24, 36] as const;

/**
 * Choosing the colour that is already set sends undefined and so takes it away. Without a colour,
 * Number(undefined) hands NaN to ColorRow, which is equal to no number.
 */
function TextPanel({ settings }: SettingsProps): ReactElement {
  const [text, change] = useToolSettings(settings, "text");
  return (
    <div className="flex flex-col gap-3 text-ui">
      <Segments
        label={translate("Size")}
        value={text.fontSize}
        onSelect={(fontSize) => change({ fontSize })}
        options={FONT_SIZES.map((size) => ({ value: size as number, label: String(size), text: String(size) }))}
      />
      <ColorRow
        isHighlight={false}
        chosen={Number(text.color)}
        onChoose={(color) => change({ color: color === text.color ? undefined : color })}
      />
    </div>
  );
}

interface SwitchRowProps {
  label: string;
  isOn: boolean;
  onChange(isOn: boolean): void;
  /**
   * Set on the label element, so the hint appears over the whole row and not just over the switch.
   */
  title?: string;
}

function SwitchRow({ label, isOn, onChange, title }: SwitchRowProps): ReactElement {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch is in it
    <label className="flex items-center justify-between" title={title}>
      {label}
      <Switch checked={isOn} onChange={onChange} aria-label={label} />
    </label>
  );
}

/**
 * Drawn for the box of 36 by 20 in Segments, which also brings the stroke and its width. The
 * shapes are centred on x = 18: the rectangle runs from 9 to 27.
 */
const shapeGlyphs: Record<ShapeName, ReactNode> = {
  rect: <rect x={9} y={3} width={18} height={14} rx={1} />,
  ellipse: <ellipse cx={18} cy={10} rx={10} ry={7} />,
  triangle: <path d="M18 3 27 17H9z" />,
  diamond: <path d="m18 2 9 8-9 8-9-8z" />,
  stickynote: <path d="M10 3h16v9l-5 5H10zM21 17v-5h5" />,
};

function ShapePanel({ settings }: SettingsProps): ReactElement {
  const [shape, change] = useToolSettings(settings, "shape");
  // Labels and glyphs are both keyed by ShapeName, so a new shape does not compile until it has
  // one of each. Which buttons appear, and in what order, is up to shapeNames.
  const labels: Record<ShapeName, string> = {
    rect: translate("Rectangle"),
    ellipse: translate("Ellipse"),
    triangle: translate("Triangle"),
    diamond: translate("Diamond"),
    stickynote: translate("Sticky note"),
  };
  return (
    <div className="flex flex-col gap-3 text-ui">
      <Segments
        label={translate("Shape")}
        value={shape.shape}
        onSelect={(name) => change({ shape: name })}
        options={shapeNames.map((name) => ({ value: name as string, label: labels[name], glyph: shapeGlyphs[name] }))}
      />
      <ColourChoice colours={PEN_COLOURS} value={shape.color} onSelect={(color) => change({ color })} />
      <hr className="border-0 border-t" />
      <ThicknessChoice value={shape.thickness} onSelect={(thickness) => change({ thickness })} />
    </div>
  );
}

/**
 * The route of the arrow and its heads are separate fields, so a curved arrow stays curved when
 * its heads change.
 */
function ArrowPanel({ settings }: SettingsProps): ReactElement {
  const [arrow, change] = useToolSettings(settings, "arrow");
  return (
    <div className="flex flex-col gap-3 text-ui">
      <Segments
        label={translate("Way")}
        value={arrow.shape}
        onSelect={(shape) => change({ shape })}
        options={[
          { value: "straight", label: translate("Straight"), glyph: <path d="M8 16 28 4" /> },
          { value: "curve", label: translate("Curved"), glyph: <path d="M8 16c10 0 10-12 20-12" /> },
          { value: "corner", label: translate("With corners"), glyph: <path d="M8 16h10V4h10" /> },
        ]}
      />
      <Segments
        label={translate("Heads")}
        value={arrow.arrowType}
        onSelect={(arrowType) => change({ arrowType })}
        options={[
          { value: "single", label: translate("Arrow"), glyph: <path d="M7 10h22m-5-5 5 5-5 5" /> },
          { value: "double", label: translate("Both ends"), glyph: <path d="M7 10h22m-5-5 5 5-5 5M12 5l-5 5 5 5" /> },
          { value: "line", label: translate("Line"), glyph: <path d="M7 10h22" /> },
        ]}
      />
      <ColourChoice colours={PEN_COLOURS} value={arrow.color} onSelect={(color) => change({ color })} />
      <hr className="border-0 border-t" />
      <ThicknessChoice value={arrow.thickness} onSelect={(thickness) => change({ thickness })} />
    </div>
  );
}

/**
 * Shared by shapes and arrows. Labels are matched to SHAPE_THICKNESS_PRESETS by position, so the
 * presets have to hold at least three values, going from thin to thick; the exclamation mark keeps
 * the compiler from noticing a missing one. A thickness that is not a preset leaves no button
 * pressed. The widths 1.25, 3 and 6 are for the glyphs alone.
 */
function ThicknessChoice({ value, onSelect }: { value: number; onSelect(thickness: number): void }) {
  return (
    <Segments
      label={translate("Thickness")}
      value={value}
      onSelect={onSelect}
      options={[translate("Thin"), translate("Medium"), translate("Thick")].map((label, i) => ({
        value: SHAPE_THICKNESS_PRESETS[i]!,
        label,
        glyph: <path d="M6 10h24" strokeWidth={[1.25, 3, 6][i]} />,
      }))}
    />
  );
}

interface SegmentsProps<V> {
  label: string;
  value: V;
  onSelect(value: V): void;
  /**
   * The value doubles as the React key, so it must not occur twice among the options. The label is
   * the hover hint and the accessible name; what is seen on the button is the text or, without
   * one, the glyph.
   */
  options: readonly { value: V; label: string; glyph?: ReactNode; text?: string }[];
}

/** A choice among a few, told by small drawings. */
export function Segments<V extends string | number>({ label, value, onSelect, options }: SegmentsProps<V>) {
  // The pressed state is kept in aria-pressed alone: screen readers announce it and the styles
  // hang on it, so the two cannot drift apart. Glyphs inherit stroke, width and round caps from
  // the svg and may override them, as the size glyphs do with strokeWidth.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a look of its own
    <div role="group" aria-label={label} className="flex gap-0.5 rounded-md p-[3px] zq-clr-background-tertiary">
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          title={option.label}
          aria-label={option.label}
          aria-pressed={option.value === value}
          onClick={() => onSelect(option.value)}
          className="grid h-7 min-w-0 flex-1 place-items-center rounded-sm zq-clr-content-secondary aria-pressed:shadow-10 aria-pressed:zq-clr-background-elevated aria-pressed:zq-clr-content-accent dark:aria-pressed:bg-(--border-strong) contrast-more:aria-pressed:border contrast-more:aria-pressed:zq-clr-border-strong contrast-more:aria-pressed:zq-clr-background-primary! forced-colors:aria-pressed:zq-clr-background-primary!"
        >
          {option.text ?? (
            <svg
              width="36"
              height="20"
              viewBox="0 0 36 20"
              fill="none"
              stroke="currentColor"
              strokeWidth={2}
              strokeLinecap="round"
              aria-hidden
            >
              {option.glyph}
            </svg>
          )}
        </button>
      ))}
    </div>
  );
}

interface ColourChoiceProps {
  colours: readonly number[];
  /**
   * Compared strictly with the numbers in colours, so a string leaves no swatch marked as pressed.
   */
  value: string | number;
  onSelect(color: number): void;
}

/**
 * The colours are keys of inkColours, and each one needs an entry there: reading the name of a
 * missing one would throw during the render.
 */
export function ColourChoice({ colours, value, onSelect }: ColourChoiceProps): ReactElement {
  // Affects only how the swatches are painted. onSelect passes on the number of the colour, so
  // what is stored does not depend on the theme.
  const isDark = useIsInkDark();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a look of its own
    <div role="group" aria-label={translate("Color")} className="grid grid-cols-5 justify-items-center gap-y-3">
      {colours.map((color) => (
        <button
          key={color}
          type="button"
          aria-label={translate(inkColours[color]!.name)}
          aria-pressed={color === value}
          onClick={() => onSelect(color)}
          className="size-5 rounded-full outline-offset-2 aria-pressed:outline-2 aria-pressed:outline-(--border-accent)"
          style={{ background: getColorToUse(color, isDark) }}
        />
      ))}
    </div>
  );
}

/**
 * Has to stay a function: the glyphs are constants declared further down, and reading them while
 * the module still loads would throw. By the time a panel calls this, they are set.
 */
export const penKinds = (): SegmentsProps<StrokeType>["options"] => [
  { value: StrokeType.BALL_PEN, label: translate("Ball pen"), glyph: BALL_PEN_GLYPH },
  { value: StrokeType.FOUNTAIN_PEN, label: translate("Fountain pen"), glyph: FOUNTAIN_PEN_GLYPH },
  { value: StrokeType.BRUSH_PEN, label: translate("Brush"), glyph: BRUSH_GLYPH },
];

const BALL_PEN_GLYPH = <path d="M4 14c5-9 9-9 10-3s5 6 9-3 8-5 9 1" />;
/**
 * An outline that is filled, because a stroked line has one width from end to end and this one
 * swells and thins. It turns off the stroke and sets the fill, since the svg in Segments would
 * otherwise give it the opposite of both.
 */
const FOUNTAIN_PEN_GLYPH = (
  <path
    stroke="none"
    fill="currentColor"
    d="M3.5 14.5c5-9.5 9.5-10.5 11-3.5 1 5.5 4.5 5.5 8-2.5 3-7 8.5-7 10 1.5-2.5-5-5.5-4.5-8 1-4 9-10.5 9.5-12.5 1.5-1.5-5-4-3.5-8.5 2z"
  />
);
const BRUSH_GLYPH = (
  <path
    stroke="none"
    fill="currentColor"
    d="M3 15c4-9 11-14 13-5.5 1 4 3 3 5.5-2 3.5-7 10-7 11.5 2.5-3-3-5-2.5-7.5 2.5-4 8-12 8-13.5-.5-.8-3.5-4-1.5-9 3z"
  />
);
