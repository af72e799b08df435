import { type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { createRoot, type Root } from "react-dom/client";
import { generateId } from "#client/storage/ids/document_id.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { AppEvents, type EventMessage } from "../host/plugin_protocol.ts";
import { mayTouchZib } from "../host/plugin_scopes.ts";
import type { ScopeDescriptor } from "../host/scope_descriptor.ts";
import { type EmbedAccess, embedKinds } from "./embed_kinds.tsx";

/** Where a view lies in its widget. Numbers are pixels. */
export interface EmbedRect {
  top?: number | string;
  left?: number | string;
  width?: number | string;
  height?: number | string;
  maxHeight?: number | string;
  maxWidth?: number | string;
}

interface Embed {
  type: string;
  /** Two widgets may use the same id; the focus and the panes know each view by its own. */
  viewId: string;
  node: HTMLElement;
  root: Root;
}

/** A plugin that asks for more has lost count of its own. */
const MOST_EMBEDS = 100;
/** Far more than any screen: the views beside the widget's own words decide how wide they are. */
const ENDLESS = "10000000px";

/** Told to the widget, so that it can go on when its user presses a key in one of the views. */
const FORWARDED_EVENTS = [
  "click",
  "dblclick",
  "mousedown",
  "mouseup",
  "mouseenter",
  "mouseleave",
  "keydown",
  "keyup",
  "focusin",
  "focusout",
] as const;

/**
 * Views of the application in the places that a widget keeps free for them. They lie over its frame; all that is not covered by
 * one belongs to the widget.
 */
export class WidgetEmbeds {
  private readonly embeds = new Map<string, Embed>();

  constructor(
    private readonly layer: HTMLElement,
    private readonly scopes: readonly ScopeDescriptor[],
    private readonly dispatchEvent: (event: EventMessage) => void,
  ) {}

  create(id: string, type: string): void {
    if (!Object.hasOwn(embedKinds, type)) throw new Error(`There is no view "${type}".`);
    if (this.embeds.size >= MOST_EMBEDS) throw new Error(`A widget can have up to ${MOST_EMBEDS} views.`);
    this.remove(id);
    const node = document.createElement("div");
    // The widget first learns how large it is.
    Object.assign(node.style, { position: "absolute", visibility: "hidden", pointerEvents: "auto" });
    const holder = document.createElement("div");
    holder.style.position = "absolute";
    holder.style.inset = "0";
    holder.append(node);
    this.layer.append(holder);
    this.embeds.set(id, { type, viewId: generateId(), node, root: createRoot(node) });
  }

  /** Takes effect for what the rectangle names. */
  updateFakeEmbedComponentRect(id: string, rect: EmbedRect): void {
    const { node } = this.find(id);
    const holder = node.parentElement!;
    if (rect.width === "expand") {
      Object.assign(holder.style, { inset: "0px auto auto 0px", width: ENDLESS, height: ENDLESS });
    } else if (rect.width !== undefined) {
      Object.assign(holder.style, { inset: "0", width: "", height: "" });
    }
    for (const [side, length] of Object.entries(rect)) {
      if (length !== undefined && length !== "expand") node.style.setProperty(dashed(side), toPx(length));
    }
  }

  renderOrUpdateFakeEmbedExternalProps(id: string, props: Record<string, unknown>): void {
    const { node, root, type, viewId } = this.find(id);
    const { data, success, error } = embedKinds[type]!.signature.safeParse(props);
    if (!success) {
      const [issue] = error.issues;
      throw new Error(`${type}: ${issue?.path.join(".")} ${issue?.message}`);
    }
    node.className = typeof props.className === "string" ? props.className : "";
    root.render(
      <FakeEmbedWrapper
        id={id}
        node={node}
        dispatchEvent={this.dispatchEvent}
        onFirstSize={() => node.style.removeProperty("visibility")}
      >
        <AllowedView id={viewId} type={type} props={data as Record<string, unknown>} scopes={this.scopes} />
      </FakeEmbedWrapper>,
    );
  }

  remove(id: string): void {
    const embed = this.embeds.get(id);
    if (!embed) return;
    this.embeds.delete(id);
    embed.node.parentElement!.remove();
    // React may be drawing the widget that goes with it.
    queueMicrotask(() => embed.root.unmount());
  }

  unmountAllFakeEmbedComponents(): void {
    for (const id of [...this.embeds.keys()]) this.remove(id);
  }

  private find(id: string): Embed {
    const embed = this.embeds.get(id);
    if (!embed) throw new Error(`There is no embed "${id}".`);
    return embed;
  }
}

const toPx = (length: number | string) => (typeof length === "number" ? `${length}px` : length);
const dashed = (side: string) => side.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);

interface AllowedViewProps {
  id: string;
  type: string;
  props: Record<string, unknown>;
  scopes: readonly ScopeDescriptor[];
}

/** The keys that are pressed in a view are told to the widget: so it must have a right to the note that is shown. */
function AllowedView({ id, type, props, scopes }: AllowedViewProps): ReactElement | null {
  const { Missing, View, needs } = embedKinds[type]!;
  const needed = needs?.(props);
  const subject = typeof needed === "object" ? needed.zibId : needed;
  const found = useAsync(async () => ({ subject, access: await accessTo(needed, scopes) }), [subject, scopes]);
  // What is known of the note before says nothing of this one.
  if (found?.subject !== subject || !found) return null;
  if (found.access) return <View id={id} access={found.access} props={props} />;
  return Missing ? <Missing /> : null;
}

async function accessTo(
  needed: { zibId: string } | "all" | undefined,
  scopes: readonly ScopeDescriptor[],
): Promise<EmbedAccess | undefined> {
  if (!needed) return "write";
  if (needed === "all") return scopes.find(({ type }) => type === "All")?.level;
  if (await mayTouchZib(scopes, needed.zibId, "write")) return "write";
  return (await mayTouchZib(scopes, needed.zibId, "read")) ? "read" : undefined;
}

interface FakeEmbedWrapperProps {
  id: string;
  node: HTMLElement;
  dispatchEvent(event: EventMessage): void;
  onFirstSize(): void;
  children: ReactNode;
}

/** Tells the widget how large the view is, and what happens in it. */
function FakeEmbedWrapper({ id, node, dispatchEvent, onFirstSize, children }: FakeEmbedWrapperProps): ReactElement {
  const inner = useRef<HTMLDivElement>(null);
  const latest = useRef(onFirstSize);
  latest.current = onFirstSize;
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const [box] = entry?.contentBoxSize ?? [];
      if (!box) return;
      const data = { height: box.blockSize, width: box.inlineSize };
      dispatchEvent({ eventId: AppEvents.FakeEmbedComponentDimensionChange, key: id, data });
      latest.current();
    });
    observer.observe(node);
    const element = inner.current!;
    const tell = (event: Event) =>
      dispatchEvent({ eventId: AppEvents.FakeEmbedDOMEvent, key: id, data: plainPropertiesOf(event) });
    for (const name of FORWARDED_EVENTS) element.addEventListener(name, tell);
    return () => {
      observer.disconnect();
      for (const name of FORWARDED_EVENTS) element.removeEventListener(name, tell);
    };
  }, [id, node, dispatchEvent]);
  return (
    <div ref={inner} className="h-full">
      {children}
    </div>
  );
}

/** Nearly all are inherited. Elements and other objects stay here. */
function plainPropertiesOf(event: Event): Record<string, unknown> {
  const properties: Record<string, unknown> = {};
  for (const name in event) {
    const value = event[name as keyof Event] as unknown;
    if (typeof value !== "function" && (typeof value !== "object" || value === null)) properties[name] = value;
  }
  return properties;
}
