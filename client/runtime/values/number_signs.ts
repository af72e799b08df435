import { getInterfaceLocale } from "../translate.ts";
import { LazyKeyedMap } from "./lazy_keyed_map.ts";

const signsByLocale = new LazyKeyedMap((locale: string) => {
  const parts = new Intl.NumberFormat(locale).formatToParts(1_234_567.8);
  const signOf = (wanted: string) => parts.find(({ type }) => type === wanted)?.value;
  return { thousands: signOf("group"), decimals: signOf("decimal") };
});

/** What people write between thousands and before decimals where the user is. */
export const numberSigns = () => signsByLocale.get(getInterfaceLocale());
