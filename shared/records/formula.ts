/**
 * Computes an arithmetic formula over numbers and named variables, with + - * / ^ (or **) and parentheses. The text is
 * parsed, never run as code. Returns null for bad syntax, an unknown name, or a result that isn't finite.
 */
export function evaluateFormula(formula: string, variables: Readonly<Record<string, number>>): number | null {
  const tokens = formula.match(/\d*\.?\d+|[a-z]\w*|\*\*|\S/gi) ?? [];
  let position = 0;
  const take = (...symbols: string[]) => symbols.includes(tokens[position] ?? '') && tokens[position++];

  // A syntax error yields NaN, which every operator passes on.
  function sum(): number {
    let value = product();
    for (let sign = take('+', '-'); sign; sign = take('+', '-'))
      value += sign === '+' ? product() : -product();
    return value;
  }
  function product(): number {
    let value = signed();
    for (let sign = take('*', '/'); sign; sign = take('*', '/')) {
      value = sign === '*' ? value * signed() : value / signed();
    }
    return value;
  }
  function signed(): number {
    if (take('-')) return -signed();
    const base = operand();
    // NaN ** 0 is 1, which would hide the error.
    return take('^', '**') && !Number.isNaN(base) ? base ** signed() : base;
  }
  function operand(): number {
    if (take('(')) {
      const value = sum();
      return take(')') ? value : Number.NaN;
    }
    const token = tokens[position++] ?? Number.NaN;
    return Object.hasOwn(variables, token) ? variables[token]! : Number(token);
  }

  const value = sum();
  return position === tokens.length && Number.isFinite(value) ? value : null;
}
