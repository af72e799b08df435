import "./found_text.css";
import { highlightNamed } from "./painted_text.ts";

/** What find bars have found. The page has one of each, whatever the number of bars. */
export const foundText = highlightNamed("found-text");
export const currentFoundText = highlightNamed("current-found-text");
currentFoundText.priority = 1;
