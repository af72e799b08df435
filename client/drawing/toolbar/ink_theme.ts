import { createContext, useContext } from "react";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";

/** Whether the canvas beside the tools has dark ground. On a picture it has not, whatever the theme. */
export const InkThemeContext = createContext<() => boolean>(isDarkMode);

export function useIsInkDark(): boolean {
  const isDark = useContext(InkThemeContext);
  return useReactive(isDark, [isDark], "inkTheme");
}
