/*
 * Renders an empty element, then fills it with the fragment that cleanHtml promises, so React has
 * no children of its own there to reconcile.
 */
import { createElement, type ElementType, type ReactElement, useEffect, useRef } from "react";
import { cleanHtml } from "../clean_html.ts";

/** An element whose content is HTML that a person wrote elsewhere. */
export function CleanedHtml(given: { as: ElementType; props: Record<string, unknown>; html: string }): ReactElement {
  const { as, props, html } = given;
  const host = useRef<HTMLElement>(null);
  useEffect(() => {
    // Another html or unmounting ends this run's claim, so a slow earlier answer cannot overwrite
    // a later one.
    let isLatest = true;
    void cleanHtml(html).then((fragment) => isLatest && host.current?.replaceChildren(fragment));
    return () => {
      isLatest = false;
    };
  }, [html]);
  return createElement(as, { ...props, ref: host });
}
