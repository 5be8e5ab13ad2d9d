/*
 * Calls `start` once `styled` has resolved; bare imports run first, in order.
 */
import '../core/page/older-browsers.ts'
import '../styles/index.css'
import './features.ts'
import { styled } from '../core/page/styled.ts'
import { start } from './start.ts'

void styled.then(start)
