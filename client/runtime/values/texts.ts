import { Env } from "#libs/shared/env.ts";

/** For a title that stands inside a sentence, where no style can cut it. */
export function truncateTitle(title: string): string {
  const limit = Env.mobile.isPhoneOrTablet ? 18 : 40;
  const characters = [...title];
  return characters.length <= limit ? title : `${characters.slice(0, limit).join("").trimEnd()}…`;
}

/** The whole text where the separator is not in it. */
export function textBeforeLast(text: string, separator: string): string {
  const at = text.lastIndexOf(separator);
  return at < 0 ? text : text.slice(0, at);
}

export function replaceLast(text: string, part: string, replacement: string): string {
  const at = text.lastIndexOf(part);
  return at < 0 ? text : text.slice(0, at) + replacement + text.slice(at + part.length);
}

/** For an expression that looks for the text as it stands. */
export const escapeForRegExp = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
