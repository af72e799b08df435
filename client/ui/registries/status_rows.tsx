import type { ButtonHTMLAttributes, DependencyList, ReactElement, ReactNode } from "react";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { useIsomorphicLayoutEffect } from "../hooks/use_isomorphic_layout_effect.ts";

interface OrderedRow {
  id: number;
  order: number;
  row: ReactNode;
}

const ROW_HEIGHT = 24;
let nextId = 0;

/** Lines of status that components anywhere have entered, by their order and then by their age. */
export const OrderedRowRegistry = new ReactiveVar<readonly OrderedRow[]>([], Object.is, "OrderedRowRegistry");

/** Keeps the row entered while the component is shown. `dependencies` must hold all that changes the row. */
export function useOrderedRow({
  order = 0,
  row,
  dependencies = [order, row],
}: {
  order?: number;
  row?: ReactNode;
  dependencies?: DependencyList;
}): void {
  useIsomorphicLayoutEffect(() => {
    if (!row) return;
    const entry = { id: nextId++, order, row };
    const rows = () => OrderedRowRegistry.getNonReactive();
    OrderedRowRegistry.set([...rows(), entry].sort((a, b) => a.order - b.order || a.id - b.id));
    return () => OrderedRowRegistry.set(rows().filter((each) => each !== entry));
  }, dependencies);
}

/** Of all rows and the line above them, which alone is left when they are folded away. Reactive. */
export function getOrderedRowsHeight(isCollapsed: boolean): number {
  return ROW_HEIGHT * (isCollapsed ? 1 : OrderedRowRegistry.get().length + 1);
}

interface StatusRowProps {
  title: ReactNode;
  actions?: ReactNode;
  children?: ReactNode;
}

export function StatusRow({ title, actions, children }: StatusRowProps): ReactElement {
  return (
    <div className="flex items-center gap-3 whitespace-nowrap px-2 text-xs" style={{ height: ROW_HEIGHT }}>
      <span className="shrink-0 font-semibold zq-clr-content-primary">{title}</span>
      <span className="flex min-w-0 gap-3 overflow-hidden zq-clr-content-secondary">{children}</span>
      <span className="ms-auto flex shrink-0">{actions}</span>
    </div>
  );
}

/** Fits into a `StatusRow`. */
export function SmallTextButton({
  dataTest,
  className = "",
  ...rest
}: ButtonHTMLAttributes<HTMLButtonElement> & { dataTest?: string }): ReactElement {
  return (
    <button
      type="button"
      data-test={dataTest}
      className={`h-5 rounded-xs px-1.5 font-medium text-xs zq-clr-content-secondary transition-colors hover:zq-clr-background-tertiary hover:zq-clr-content-primary ${className}`}
      {...rest}
    />
  );
}
