/** At most six decimals, and none that say nothing. */
export const compactDecimal = (value: number) => (Number.isInteger(value) ? String(value) : value.toFixed(6).replace(/\.?0+$/, ''))
