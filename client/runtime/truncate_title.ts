import { Env } from "#libs/shared/env.ts";

/** For a title that stands inside a sentence, where no style can cut it. */
export function truncateTitle(title: string): string {
  const limit = Env.mobile.isPhoneOrTablet ? 18 : 40;
  const characters = [...title];
  return characters.length <= limit ? title : `${characters.slice(0, limit).join("").trimEnd()}…`;
}
