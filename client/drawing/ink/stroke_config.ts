import { StrokeType } from "../items/drawing_item.ts";
import type { NibInk } from "./nib_ink_stroke.ts";

interface StrokeConfig {
  /** What the slider offers, in millimetres on a page of paper. */
  strokeSizeMinInMM: number;
  strokeSizeMaxInMM: number;
  /** Small, medium and large. */
  thicknessPresets: readonly [number, number, number];
  nibInk: NibInk;
  isSolidOnly?: boolean;
}

/** A page is 850 units and 8.5 inches wide. */
const UNITS_PER_MM = 100 / 25.4;
export const CURRENT_STROKE_CONFIG_VERSION = 1;

const evenInk = { sharpness: 0, flatness: 1, pressureSensitivity: 0, stabilization: 0.4 };
const ballPen: StrokeConfig = {
  strokeSizeMinInMM: 0.2,
  strokeSizeMaxInMM: 3,
  thicknessPresets: [0.3, 0.5, 0.9],
  nibInk: { sharpness: 0.1, flatness: 1, pressureSensitivity: 0.3, stabilization: 0.5 },
};

/** How each kind of stroke looks. A change here changes strokes that were drawn long ago: raise the version instead. */
export const StrokeConfigTable: Readonly<Record<StrokeType, StrokeConfig>> = {
  [StrokeType.BALL_PEN]: ballPen,
  [StrokeType.NIB_BALL_PEN]: ballPen,
  [StrokeType.DEV_CUSTOM_NIB_INK]: ballPen,
  [StrokeType.FOUNTAIN_PEN]: {
    strokeSizeMinInMM: 0.3,
    strokeSizeMaxInMM: 5,
    thicknessPresets: [0.5, 0.8, 1.3],
    nibInk: { sharpness: 0.45, flatness: 0.45, pressureSensitivity: 0.7, stabilization: 0.5 },
    isSolidOnly: true,
  },
  [StrokeType.BRUSH_PEN]: {
    strokeSizeMinInMM: 0.5,
    strokeSizeMaxInMM: 10,
    thicknessPresets: [1, 1.8, 3],
    nibInk: { sharpness: 0.85, flatness: 1, pressureSensitivity: 1, stabilization: 0.6 },
    isSolidOnly: true,
  },
  [StrokeType.DEFAULT_HIGHLIGHTER]: {
    strokeSizeMinInMM: 2,
    strokeSizeMaxInMM: 15,
    thicknessPresets: [4, 6, 9],
    nibInk: evenInk,
    isSolidOnly: true,
  },
  [StrokeType.DEFAULT_OCCLUSION_TAPE]: {
    strokeSizeMinInMM: 2,
    strokeSizeMaxInMM: 20,
    thicknessPresets: [5, 8, 12],
    nibInk: evenInk,
    isSolidOnly: true,
  },
  [StrokeType.DEFAULT_LINE_SEGMENTS]: { ...ballPen, nibInk: { ...evenInk, stabilization: 0 } },
};

/** The width of a stroke at medium pressure, in workspace units. */
export const getStrokeBaseSize = (thicknessInMM: number): number => thicknessInMM * UNITS_PER_MM;

export const isStrokeType = (value: unknown): value is StrokeType => Object.hasOwn(StrokeType, value as string);
