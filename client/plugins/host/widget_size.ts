import type { Widget, WidgetDimensions } from "./widget_instance.ts";

/** Some places decide how large a widget is. */
const sizeByLocation: Record<string, WidgetDimensions | undefined> = {
  RightSidebar: { width: "100%" },
  Pane: { width: "100%", height: "100%" },
};

interface Size {
  height?: string;
  width?: string;
}

/** Before the widget has measured itself, one of "auto" height has that of its place: nobody could see it else. */
export function firstSizeOf({ location, options: { dimensions = {} } }: Widget): Size {
  const { height, width } = dimensions;
  const fixed = sizeByLocation[location];
  return {
    height: toLength(height === "auto" ? fixed?.height : height),
    width: toLength(width === "auto" ? fixed?.width : width),
  };
}

/** What changes when the widget asks for a size. */
export function sizeFor({ location, options: { dimensions = {} } }: Widget, requested: WidgetDimensions): Size {
  const fixed = sizeByLocation[location];
  const height = requested.height === "auto" ? "0px" : toLength(fixed?.height ?? requested.height);
  const width = widthFor(dimensions.width, fixed?.width ?? requested.width);
  return { ...(height !== undefined && { height }), ...(width !== undefined && { width }) };
}

function widthFor(registered: WidgetDimensions["width"], possible: WidgetDimensions["width"]): string | undefined {
  if (registered === undefined) return "100%";
  return toLength(registered === "auto" ? possible : registered);
}

const toLength = (length: number | string | undefined) => (typeof length === "number" ? `${length}px` : length);
