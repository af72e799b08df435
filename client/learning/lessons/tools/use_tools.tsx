import { type ReactElement, type ReactNode, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { LabsFlaskIcon, MathIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";

const Calculator = lazyComponent(async () => (await import("./calculator.tsx")).Calculator, null);
const PeriodicTable = lazyComponent(async () => (await import("./periodic_table.tsx")).PeriodicTable, null);

/** What one has at hand at a question: a calculator where `texts` have numbers, and a periodic table. */
export function useTools(texts: readonly (string | undefined)[]): { menu: ReactElement; openTool: ReactNode } {
  const [tool, setTool] = useState<"calculator" | "table">();
  const hasNumbers = /\d/.test(texts.join());
  const OpenTool = tool && { calculator: Calculator, table: PeriodicTable }[tool];
  return {
    openTool: OpenTool && <OpenTool onClose={() => setTool(undefined)} />,
    menu: (
      <Menu
        placement="top-end"
        options={[
          ...(hasNumbers
            ? [{ label: translate("Calculator"), artwork: MathIcon, action: () => setTool("calculator") }]
            : []),
          { label: translate("Periodic table"), artwork: LabsFlaskIcon, action: () => setTool("table") },
        ]}
      >
        <IconButton size="small" icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    ),
  };
}
