import type { ReactElement, ReactNode } from "react";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { Button, type ButtonKind, type ButtonSize } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { SectionHeading } from "#client/ui/display/text.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { InfoIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { AdminLoad } from "../requests.ts";

interface AdminSectionProps {
  /** An address can end with it. */
  id?: string;
  /** None for the only thing on a screen, which has its own heading. */
  title?: ReactNode;
  children?: ReactNode;
}

/** One of the things that a screen shows. */
export function AdminSection({ id, title, children }: AdminSectionProps): ReactElement {
  return (
    <section id={id} className="flex flex-col items-start gap-3 border-t pt-5 text-ui first:border-t-0 first:pt-0">
      {title && <SectionHeading>{title}</SectionHeading>}
      {children}
    </section>
  );
}

interface AdminSectionButtonProps {
  text: string;
  action(): unknown;
  kind?: ButtonKind;
  size?: ButtonSize;
  disabled?: boolean;
}

/** Does something slow. A second press meanwhile starts nothing more, and a refusal is said. */
export function AdminSectionButton({ text, action, ...look }: AdminSectionButtonProps): ReactElement {
  const { isLoading, run } = useAsyncAction(async () => {
    try {
      await action();
    } catch (error) {
      console.error(error);
      toast.error(messageOf(error) || "Server error");
    }
  });
  return (
    <Button {...look} isLoading={isLoading} onClick={() => void run()}>
      {text}
    </Button>
  );
}

interface LoadedProps<T> {
  from: AdminLoad<T>;
  /** On the button that loads, where nothing loads by itself. */
  button?: string;
  children(data: T): ReactNode;
}

/** What a request has brought, or how it stands with it. A refusal is said in the words of the backend. */
export function Loaded<T>({ from, button = "Load", children }: LoadedProps<T>): ReactNode {
  const { state, data, error, load } = from;
  if (state === "notLoaded") return <Button onClick={() => void load()}>{button}</Button>;
  // What is there stays while it is asked for again.
  if (state === "loaded" || (state === "loading" && data !== undefined)) return children(data as T);
  if (state === "loading") return <CenteredSpinner />;
  return (
    <div role="alert" className="flex items-center gap-3 text-ui">
      <span className="zq-clr-content-danger">{messageOf(error) || "Server error"}</span>
      <Button onClick={() => void load()}>Try again</Button>
    </div>
  );
}

/** A name that needs explaining. */
export function LabelWithInfo({ label, tooltip }: { label: ReactNode; tooltip: string }): ReactElement {
  return (
    <span className="inline-flex items-center gap-1">
      {label}
      <Tooltip label={tooltip} openDelay={0} maxWidth={360}>
        <span role="img" aria-label={tooltip} className="zq-clr-content-tertiary">
          <InfoIcon size={13} />
        </span>
      </Tooltip>
    </span>
  );
}
