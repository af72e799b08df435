/*
 * Renders a link whose address and click both use the path that the surrounding window gives for a
 * route name.
 */
import type { ReactElement, ReactNode } from "react";
import { surroundingWindow } from "../needs.ts";

interface RouteLinkProps {
  routeName: string;
  parameters?: Record<string, string>;
  dataTest?: string;
  children: ReactNode;
}

/** A link within a sentence to another screen. */
export function RouteLink({ routeName, parameters, dataTest, children }: RouteLinkProps): ReactElement {
  const path = surroundingWindow().pathForRouteName(routeName, parameters);
  return (
    <a
      href={path}
      data-test={dataTest}
      className="zq-clr-content-accent underline underline-offset-2"
      onClick={(event) => {
        // Otherwise the browser would follow `href` itself and load the page, besides the move
        // within the app below.
        event.preventDefault();
        surroundingWindow().goToPath(path);
      }}
    >
      {children}
    </a>
  );
}
