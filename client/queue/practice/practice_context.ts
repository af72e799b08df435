import { createContext } from "react";
import type { Practice } from "./practice.ts";

/** The practice that a view belongs to. */
export const PracticeContext = createContext<Practice | undefined>(undefined);
