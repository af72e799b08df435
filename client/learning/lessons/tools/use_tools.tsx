/*
 * Offers a small menu of helpers beside a question and renders the one that was picked. A choice
 * stores a key in state, the key selects a lazily loaded component, and that component's `onClose`
 * clears the key again. The caller places both returned parts: without `openTool` in its tree, a
 * choice would show nothing.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { LabsFlaskIcon, MathIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";

const Calculator = lazyComponent(async () => (await import("./calculator.tsx")).Calculator, null);
const PeriodicTable = lazyComponent(async () => (await import("./periodic_table.tsx")).PeriodicTable, null);

/** What one has at hand at a question: a calculator where `texts` have numbers, and a periodic table. */
export function useTools(texts: readonly (string | undefined)[]): { menu: ReactElement; openTool: ReactNode } {
  const [tool, setTool] = useState<"calculator" | "table">();
  // `join()` puts commas between the texts and turns undefined into nothing, so `["Add",
  // undefined, "7 apples"]` is tested as "Add,,7 apples" and counts. A number written in words, as
  // in "seven apples", does not.
  const hasNumbers = /\d/.test(texts.join());
  const open = (tool: "calculator" | "table", label: string) =>
    trackClick("activity", "QuestionToolsMoreMenu", `Interactive Learn Question Tools ${label}`, () => setTool(tool));
  // While no tool is chosen this is undefined, and so is `openTool`, which React renders as
  // nothing.
  const OpenTool = tool && { calculator: Calculator, table: PeriodicTable }[tool];
  return {
    openTool: OpenTool && <OpenTool onClose={() => setTool(undefined)} />,
    menu: (
      <Menu
        placement="top-end"
        options={[
          ...(hasNumbers
            ? [{ label: translate("Calculator"), artwork: MathIcon, action: open("calculator", "Calculator") }]
            : []),
          { label: translate("Periodic table"), artwork: LabsFlaskIcon, action: open("table", "Periodic Table") },
        ]}
      >
        <IconButton size="small" icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    ),
  };
}
