import { version } from "../../package.json";

/** The version of the running program. */
export const AppVersion: string = version;

/** The commit that it was built from; the version where that is not known. */
export const SourceRevision: string = import.meta.env?.VITE_SOURCE_REVISION || version;
