import type { ReactElement, ReactNode } from "react";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import type { Icon } from "#client/ui/icons/make_icon.tsx";

interface NamedProps {
  /** Under which it is stored; the pointer finds it. */
  technicalName?: string;
}

export function AdminDetailCard({
  title,
  technicalName,
  children,
}: NamedProps & { title: string; children: ReactNode }): ReactElement {
  return (
    <section aria-label={title} className="@container min-w-0 rounded-md border p-4 text-ui">
      <h3 className="mb-2 font-semibold">
        <Name text={title} technicalName={technicalName} />
      </h3>
      <dl className="flex flex-col gap-1.5">{children}</dl>
    </section>
  );
}

/** Name and value side by side, on narrow screens below each other. */
export function AdminDetailRow({
  label,
  technicalName,
  value,
}: NamedProps & { label: string; value: ReactNode }): ReactElement {
  return (
    <div className="flex flex-col justify-between gap-x-4 @xs:flex-row">
      <dt className="shrink-0 zq-clr-content-secondary">
        <Name text={label} technicalName={technicalName} />
      </dt>
      <dd className="min-w-0 break-words @xs:text-end">{value}</dd>
    </div>
  );
}

function Name({ text, technicalName }: NamedProps & { text: string }): ReactElement {
  if (!technicalName) return <>{text}</>;
  return (
    <Tooltip label={technicalName} openDelay={0}>
      <span className="underline decoration-dotted underline-offset-2">{text}</span>
    </Tooltip>
  );
}

export function AdminStatTile({
  icon: TileIcon,
  value,
  label,
}: {
  icon: Icon;
  value: ReactNode;
  label: string;
}): ReactElement {
  return (
    <div className="flex w-40 items-center gap-2.5 rounded-md border px-3 py-2">
      <TileIcon size={18} className="shrink-0 zq-clr-content-tertiary" />
      <div className="min-w-0">
        <div className="truncate font-bold tabular-nums">{value}</div>
        <div className="truncate text-sm zq-clr-content-secondary" title={label}>
          {label}
        </div>
      </div>
    </div>
  );
}

/** One of several values of which one takes effect. */
export interface ResolutionEntry {
  name: string;
  tooltip: string;
  value: string;
  tag?: string;
  state: "winner" | "off" | "neutral";
}

/** Name, value and tag; on narrow screens the value stands below. */
export function ResolutionRow({ name, tooltip, value, tag, state }: ResolutionEntry): ReactElement {
  const accent = state === "winner" ? "font-bold zq-clr-content-accent" : "";
  return (
    <div
      className={`grid grid-cols-[1fr_auto] gap-x-3 rounded-sm px-2 py-1 @sm:grid-cols-[1fr_1fr_minmax(90px,auto)] ${state === "winner" ? "zq-clr-background-accent" : ""} ${state === "off" ? "opacity-60" : ""}`}
    >
      <dt className={`min-w-0 break-words ${accent}`}>
        <Tooltip label={tooltip} openDelay={0}>
          <span>{name}</span>
        </Tooltip>
      </dt>
      <dd className="order-1 font-mono tabular-nums @sm:order-none">{value}</dd>
      <dd className={`text-end ${accent}`}>{tag}</dd>
    </div>
  );
}
