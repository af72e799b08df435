import { version } from "../../package.json";

/** The version of the running program. */
export const AppVersion: string = version;
