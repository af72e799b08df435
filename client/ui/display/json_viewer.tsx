import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";

interface JsonViewerProps {
  src: unknown;
  /** Of the whole value. */
  name?: string | null;
  /** True, or the depth from which on all is folded. */
  collapsed?: boolean | number;
  displayArrayKey?: boolean;
  /** A value was clicked. */
  onSelect?(entry: { name: string; value: unknown }): void;
  /** How deep it stands in another one. */
  depth?: number;
}

/** What is neither, such as null, is as quiet as the names. */
const looksByType: Partial<Record<string, string>> = {
  string: "zq-clr-content-success",
  number: "zq-clr-content-accent",
  boolean: "zq-clr-content-accent",
  object: "zq-clr-content-tertiary",
  undefined: "zq-clr-content-tertiary",
};
/** A long list has its next entries behind a button: thousands at once would hold up the window. */
const AT_ONCE = 100;

/** A value to look into, for people who search for faults. What is folded is not even made. */
export function JsonViewer({ depth = 0, ...props }: JsonViewerProps): ReactElement {
  const { src, name, collapsed = false, displayArrayKey = true, onSelect } = props;
  const [isOpen, setOpen] = useState(collapsed === false || (typeof collapsed === "number" && depth < collapsed));
  const [numShown, setNumShown] = useState(AT_ONCE);
  const label = name && <span className="zq-clr-content-secondary">{name}: </span>;
  if (typeof src !== "object" || src === null) {
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: only for the console
      <div className="break-words font-mono text-xs" onClick={() => onSelect?.({ name: name ?? "", value: src })}>
        {label}
        <span className={looksByType[typeof src]}>{src === undefined ? "undefined" : JSON.stringify(src)}</span>
      </div>
    );
  }
  const entries = Object.entries(src);
  return (
    <details open={isOpen} className="font-mono text-xs" onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a summary is a button already */}
      <summary className="cursor-default" onClick={() => onSelect?.({ name: name ?? "", value: src })}>
        {label}
        <span className="zq-clr-content-tertiary">
          {Array.isArray(src) ? `[${entries.length}]` : `{${entries.length}}`}
        </span>
      </summary>
      {isOpen && (
        <div className="ms-1.5 border-s ps-2.5">
          {entries.slice(0, numShown).map(([key, value]) => (
            <JsonViewer
              key={key}
              {...props}
              src={value}
              name={Array.isArray(src) && !displayArrayKey ? null : key}
              depth={depth + 1}
            />
          ))}
          {entries.length > numShown && (
            <button type="button" className="underline" onClick={() => setNumShown(numShown + AT_ONCE)}>
              {translate("More")}
            </button>
          )}
        </div>
      )}
    </details>
  );
}
