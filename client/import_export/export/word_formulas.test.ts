/*
 * Sends LaTeX through the typesetter and `wordFormula`, then compares the Word XML in a short
 * bracket notation. Property elements are dropped on the way, so the expected strings don't say
 * which bracket or accent is drawn.
 */
import { expect, test } from "vitest";
import { mathMarkup } from "#client/ui/formulas/typesetter.ts";
import { wordFormula } from "./word_formulas.ts";

/** Elements as brackets, without the runs around words. What is literal is quoted. */
const shown = (formula: string) =>
  formula
    .replace(/<m:lit\/>.*?<m:t [^>]*>([^<]*)/g, "</m:rPr>'$1'")
    .replace(/<m:(\w+)Pr>.*?<\/m:\1Pr>|<\/?m:[rt]( [^>]*)?>/g, "")
    .replace(/<m:(\w+)\/>/g, "$1()")
    .replace(/<m:(\w+)>/g, "$1(")
    .replace(/<\/m:\w+>/g, ")");

// In "3+" the missing right neighbour counts as ")", so the plus becomes literal and is quoted; in
// "=+1" a 1 follows it, so it stays an operator. The unclosed "\frac{a" expects its own source
// back, as `wordFormula` writes without markup.
test.each([
  ["\\frac{a}{b_1}", "f(num(a)den(sSub(e(b)sub(1))))"],
  ["\\sqrt{x^2} < \\sqrt[3]{y}", "rad(deg()e(sSup(e(x)sup(2))))&lt;rad(deg(3)e(y))"],
  ["\\left(\\hat x\\right)", "d(e(acc(e(x))))"],
  ["\\begin{matrix}1&2\\\\3&4\\end{matrix}", "m(mr(e(1)e(2))mr(e(3)e(4)))"],
  ["\\sum_{i=1}^n i", "limUpp(e(limLow(e(∑)lim(i=1)))lim(n))i"],
  ["x=1\\quad y", "x=1 y"],
  ["f(x)((a+b)_1+c)^n", "f(x)sSup(e(d(e(sSub(e(d(e(a+b)))sub(1))+c)))sup(n))"],
  ["{}^3H", "sSup(e(\u200B)sup(3))H"],
  ["a\\overset{!}{\\to}\\mathbin{b}", "alimUpp(e(→)lim(!))b"],
  ["\\text{naïf,forêt}", "naïf,forêt"],
  ["\\frac{\\text{way}}{\\text{time}}", "f(num(way)den(time))"],
  ["\\frac{\\sin}{\\cos}", "f(num('sin'\u2061)den('cos'\u2061))"],
  ["[0,1)\\cup]2,3]", "d(e(0,1))∪']'2,3']'"],
  ["\\left]0,1\\right[", "']'0,1'['"],
  ["\\bigl(a\\bigr)+\\bigl(b\\bigr)", "d(e(a))+d(e(b))"],
  ["e^{3+}=+1", "sSup(e(e)sup(3'+'))=+1"],
  ["\\sup M\\&\\left.x\\right|", "'sup'\u2061M'&amp;'d(e(x))"],
  ["\\begin{cases}1&a\\\\2\\end{cases}", "d(e(m(mr(e(1)e(a))mr(e(2)e(\u200B)))))"],
  ["\\underbrace{a}_{=b}", "limLow(e(groupChr(e(a)))lim('='b))"],
  ["\\frac{a", "\\frac{a"],
])("Word shows %s", (source, formula) => {
  // `true` asks for a block formula; the sum's row expects its limits below and above the sign.
  expect(shown(wordFormula(source, mathMarkup(source, true)))).toBe(`oMath(${formula})`);
});
