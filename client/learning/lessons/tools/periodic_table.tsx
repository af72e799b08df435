/*
 * Shows the periodic table in a dialog, on a grid of 18 columns. An element's number comes from
 * its position in one long string, and its cell is worked out from that number alone, so leaving
 * out an entry would shift all that follow.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Dialog } from "#client/ui/popups/dialog.tsx";

/** Symbol and atomic weight by number, from hydrogen on. Of what has no stable form, the weight of its longest-lived one. */
const elements =
  "H 1.008 He 4.003 Li 6.94 Be 9.012 B 10.81 C 12.01 N 14.01 O 16.00 F 19.00 Ne 20.18 Na 22.99 Mg 24.31 Al 26.98 Si 28.09 P 30.97 S 32.06 Cl 35.45 Ar 39.95 K 39.10 Ca 40.08 Sc 44.96 Ti 47.87 V 50.94 Cr 52.00 Mn 54.94 Fe 55.85 Co 58.93 Ni 58.69 Cu 63.55 Zn 65.38 Ga 69.72 Ge 72.63 As 74.92 Se 78.97 Br 79.90 Kr 83.80 Rb 85.47 Sr 87.62 Y 88.91 Zr 91.22 Nb 92.91 Mo 95.95 Tc 98 Ru 101.1 Rh 102.9 Pd 106.4 Ag 107.9 Cd 112.4 In 114.8 Sn 118.7 Sb 121.8 Te 127.6 I 126.9 Xe 131.3 Cs 132.9 Ba 137.3 La 138.9 Ce 140.1 Pr 140.9 Nd 144.2 Pm 145 Sm 150.4 Eu 152.0 Gd 157.3 Tb 158.9 Dy 162.5 Ho 164.9 Er 167.3 Tm 168.9 Yb 173.0 Lu 175.0 Hf 178.5 Ta 180.9 W 183.8 Re 186.2 Os 190.2 Ir 192.2 Pt 195.1 Au 197.0 Hg 200.6 Tl 204.4 Pb 207.2 Bi 209.0 Po 209 At 210 Rn 222 Fr 223 Ra 226 Ac 227 Th 232.0 Pa 231.0 U 238.0 Np 237 Pu 244 Am 243 Cm 247 Bk 247 Cf 251 Es 252 Fm 257 Md 258 No 259 Lr 262 Rf 267 Db 268 Sg 269 Bh 270 Hs 269 Mt 278 Ds 281 Rg 282 Cn 285 Nh 286 Fl 289 Mc 290 Lv 293 Ts 294 Og 294"
    .match(/\S+ \S+/g)!
    .map((entry, i) => [i + 1, ...entry.split(" ")] as const);

/** The first number of each period. */
const periods = [1, 3, 11, 19, 37, 55, 87];
/** Those that stand below the table. */
const isBelow = (number: number) => (number > 56 && number < 72) || (number > 88 && number < 104);

/**
 * Finds the grid cell of an element. Iron, 26, is in the period that starts at 19, so its place is
 * 7; with a last place of 17 it gets column 18 - 17 + 7 = 8 and row 4.
 */
function placeOf(number: number): { gridColumn: number; gridRow: number } {
  // Counts from 0, while grid rows count from 1.
  const period = periods.findLastIndex((first) => number >= first);
  const place = number - periods[period];
  // Lanthanum, 57, has index 5 and place 2, which gives column 4 and row 9; the other series goes
  // to row 10. Row 8 stays free for the narrow gap.
  if (isBelow(number)) return { gridColumn: place + 2, gridRow: period + 4 };
  // The place of each period's last element, counted from 0. The first two elements of a period,
  // or just hydrogen in the first, stand at the left; the others are lined up with the right edge.
  // Hafnium, 72, has place 17 and gets column 18 - 31 + 17 = 4, which leaves column 3 empty beside
  // the series below.
  const lastPlace = [1, 7, 7, 17, 17, 31, 31][period];
  return { gridColumn: place < (period === 0 ? 1 : 2) ? place + 1 : 18 - lastPlace + place, gridRow: period + 1 };
}

export function PeriodicTable({ onClose }: { onClose(): void }): ReactElement {
  return (
    <Dialog size="content" title={translate("Periodic table")} onClose={onClose} data-test="Periodic Table">
      <div className="overflow-x-auto">
        <div className="grid w-max grid-cols-[repeat(18,44px)] gap-0.5">
          {elements.map(([number, symbol, weight]) => (
            <div
              key={number}
              style={placeOf(number)}
              className="flex h-12 flex-col items-center justify-center rounded-xs border leading-tight"
            >
              <span className="text-[9px] tabular-nums zq-clr-content-tertiary">{number}</span>
              <span className="font-semibold text-base">{symbol}</span>
              <span className="text-[9px] tabular-nums zq-clr-content-secondary">{weight}</span>
            </div>
          ))}
          <span style={{ gridRow: 8, gridColumn: "1 / -1" }} className="h-2" />
        </div>
      </div>
    </Dialog>
  );
}
