import { addStyles } from '../../ui/styleRoot.ts'
import pageStyles from './DatabasePage.css?inline'

addStyles(pageStyles, 'blocks')
