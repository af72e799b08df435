import type { HTMLAttributes, ReactElement, ReactNode, Ref } from "react";
import { createPortal } from "react-dom";
import { pageActionPlace } from "../registries/page_action.tsx";

export interface PageProps extends HTMLAttributes<HTMLDivElement> {
  ref?: Ref<HTMLDivElement>;
  /** For two columns side by side. */
  isWide?: boolean;
  /** As high as the window: its parts scroll, each by itself. */
  hasScrollingParts?: boolean;
  /** The button for what most people came to do. It stands in the bar above the page, in reach wherever one has scrolled to. */
  action?: ReactNode;
}

/** What a screen without documents stands in, so that titles and columns have one place on all of them. */
export function Page({
  isWide = false,
  hasScrollingParts = false,
  action,
  className = "",
  children,
  ...rest
}: PageProps): ReactElement {
  const bar = pageActionPlace.useHook();
  return (
    <div
      {...rest}
      className={`@container h-full px-6 pt-11 max-md:pt-5 ${hasScrollingParts ? "" : "overflow-y-auto [scrollbar-gutter:stable]"} ${className}`}
    >
      {bar && action && createPortal(action, bar)}
      <div
        className={`mx-auto ${isWide ? "max-w-[992px]" : "max-w-[720px]"} ${hasScrollingParts ? "flex h-full flex-col" : "pb-10"}`}
      >
        {children}
      </div>
    </div>
  );
}

export const PageTitle = ({ className = "", ...rest }: HTMLAttributes<HTMLHeadingElement>): ReactElement => (
  <h1 className={`min-w-0 font-[650] text-3xl [overflow-wrap:anywhere] ${className}`} {...rest} />
);
