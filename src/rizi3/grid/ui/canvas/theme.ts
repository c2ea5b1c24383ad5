import { FONT_FAMILY, getTokens, SIZE } from '../tokens.ts'

const CELL_PADDING = [SIZE.paddingNormal, SIZE.paddingL, SIZE.paddingNormal, SIZE.paddingL]

/** The widget's look. Grounds are transparent, so that the page shows through. */
export function gridTheme() {
  const tokens = getTokens()
  const cells = {
    bgColor: 'transparent',
    fontSize: SIZE.fontSizeBody,
    fontFamily: FONT_FAMILY,
    fontWeight: 'normal',
    padding: CELL_PADDING,
    textAlign: 'left',
    textBaseline: 'middle',
    borderColor: tokens.borderLinePrimary,
    borderLineWidth: 1,
    hover: { cellBgColor: tokens.surfaceHover },
  } as const
  return {
    underlayBackgroundColor: 'transparent',
    headerStyle: {
      ...cells,
      borderLineWidth: [0, 1, 1, 1],
      color: tokens.textSecondary,
      lineHeight: SIZE.headerLineHeight,
    },
    bodyStyle: {
      ...cells,
      color: tokens.textPrimary,
      lineHeight: SIZE.bodyLineHeight,
      textOverflow: 'ellipsis',
      select: { cellBgColor: tokens.surfaceActiveSecondary },
    },
    cornerHeaderStyle: { bgColor: 'transparent', borderColor: tokens.borderLinePrimary, borderLineWidth: 1 },
    frameStyle: { borderColor: 'transparent', borderLineWidth: 0 },
    selectionStyle: {
      cellBorderColor: tokens.textBrand,
      cellBorderLineWidth: 1,
      cellBgColor: tokens.surfaceActiveSecondary,
    },
    columnResize: {
      lineColor: tokens.textBrand,
      lineWidth: 3,
      width: 3,
      labelVisible: false,
      bgColor: 'transparent',
    },
    dragHeaderSplitLine: { lineColor: tokens.textBrand, lineWidth: 2, shadowBlockColor: tokens.surfaceHover },
    scrollStyle: {
      visible: 'scrolling',
      scrollRailColor: 'transparent',
      scrollSliderColor: tokens.scrollbarColor,
      width: 8,
      scrollSliderCornerRadius: 4,
    },
  } as const
}
