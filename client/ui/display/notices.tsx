import { type ComponentProps, type CSSProperties, type ReactElement, type ReactNode, useState } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Env } from "#libs/shared/env.ts";
import { CalloutBox, type CalloutBoxProps } from "../controls/banner.tsx";
import { lentViews } from "../needs.ts";

interface PageContainerProps {
  noPadding?: boolean;
  limitWidth?: boolean;
  className?: string;
  style?: CSSProperties;
  children: ReactNode;
}

/** The margins of a screen that is no document. */
export function PageContainer({ noPadding, limitWidth, className = "", ...rest }: PageContainerProps): ReactElement {
  return (
    <div
      className={`transition-[padding] ${noPadding ? "" : "px-4 py-12 sm:px-8 lg:py-18"} ${limitWidth ? "mx-auto w-full lg:max-w-[1024px]" : ""} ${className}`}
      {...rest}
    />
  );
}

/** A notice in the middle of the room that it is given. */
export function CenteredCallout(callout: CalloutBoxProps): ReactElement {
  return (
    <div className="grid h-full w-full place-items-center">
      <div className="max-w-[400px] p-2">
        <CalloutBox {...callout} />
      </div>
    </div>
  );
}

interface CenteredErrorBlockProps {
  error?: string;
  reportable?: boolean;
  /** The document that the failure is about. */
  sourceZib?: ZibObject;
}

/** A failure in place of the content. */
export function CenteredErrorBlock({ error, reportable, sourceZib }: CenteredErrorBlockProps): ReactElement {
  const { ReportIssueButton } = lentViews();
  return (
    <div className="my-4 flex flex-col items-center justify-center">
      {error && (
        <CalloutBox theme="error" className="mt-4">
          <div role="alert" className="flex flex-col items-center gap-2 text-center">
            {error}
            {reportable && ReportIssueButton && <ReportIssueButton errorMessage={error} pdfZib={sourceZib} />}
          </div>
        </CalloutBox>
      )}
    </div>
  );
}

/** Empty room, by a class of width such as "w-4" or one of height. */
export function Spacer({ w = "w-px", h = "h-px" }: { w?: string; h?: string }): ReactElement {
  return <div aria-hidden className={`shrink-0 ${w} ${h}`} />;
}

/** Its padding and border are within its width and height, whatever the styles around it say. */
export function BoxDiv({ className = "", ...rest }: ComponentProps<"div">): ReactElement {
  return <div className={`box-border ${className}`} {...rest} />;
}

function ConditionalRender({ isTrue, children }: { isTrue: boolean; children?: ReactNode }): ReactNode {
  return isTrue ? children : null;
}

/** For a part that a feature may lend or not. */
export function ConditionalComponent({ component }: { component?: ReactElement | null }): ReactNode {
  return <ConditionalRender isTrue={Boolean(component)}>{component}</ConditionalRender>;
}

/** First in a header, where macOS draws the window's buttons into the page. */
export function MacTrafficLightGap({
  shouldRender = true,
  className = "",
}: {
  shouldRender?: boolean;
  className?: string;
}): ReactElement | null {
  if (!shouldRender || !Env.app.isMacDesktopLayout) return null;
  return <div data-test="Mac Traffic Light Gap" className={`w-[70px] flex-none ${className}`} />;
}

/** One of several ways to show the same thing. It stays the one that it began with. */
export function VariantCycler({
  variants,
  defaultVariant = 0,
  className = "",
}: {
  variants: readonly ReactNode[];
  defaultVariant?: number;
  className?: string;
}): ReactElement | null {
  const [index] = useState(defaultVariant);
  if (variants.length === 0) return null;
  return <div className={`group relative ${className}`}>{variants[index % variants.length]}</div>;
}
