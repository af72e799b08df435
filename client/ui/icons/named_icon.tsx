import type { ReactElement } from "react";
import * as icons from "./icons.ts";
import type { IconProps } from "./make_icon.tsx";

const iconsByName = new Map(Object.values(icons).map((icon) => [icon.iconName, icon]));

/** For a name that comes with data. It brings every drawing along, so code that knows its icon imports the handle. */
export function NamedIcon({ icon, ...props }: IconProps & { icon: string }): ReactElement | null {
  // Hues follow the theme by themselves: one drawing serves for both.
  const Drawn = iconsByName.get(icon) ?? iconsByName.get(icon.replace(/-(dark|light)$/, ""));
  return Drawn ? <Drawn {...props} /> : null;
}
